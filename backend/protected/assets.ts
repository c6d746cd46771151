import path from 'node:path'
import { namesIn, readIfThere } from '../../platform/file-lookup.ts'
import { insideFolder, removeWithRetry, replaceFile } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { type ReadResult, readEach, requireAll } from '../../platform/read-each.ts'
import { fileStamp } from '../models/encrypted-models.ts'

/**
 * Stores the protected assets of packages. Each is an encrypted file with the name that VTube Studio shows. VTube
 * Studio can use them while the runtime is running.
 */

export const protectedDomains = ['items', 'backgrounds', 'effects'] as const
export type ProtectedDomain = (typeof protectedDomains)[number]

export interface ProtectedAsset {
  readonly domain: ProtectedDomain
  readonly fileName: string
  readonly sealed: string
  /** Identifies the version of the encrypted file: it changes with the content. Empty while the file can't be read. */
  readonly stamp: string
}

export function isProtectedDomain(domain: string): domain is ProtectedDomain {
  return (protectedDomains as readonly string[]).includes(domain)
}

type AssetLists = ReadResult<ProtectedDomain, readonly ProtectedAsset[]>

/** Lists the protected assets of each domain. A folder that can't be read hides only its own assets. */
export function readProtectedAssets(): Promise<AssetLists> {
  return readEach(protectedDomains, listProtectedAssets)
}

/** Returns the assets that were found. Throws when there are none and a folder can't be read. */
export function foundAssets(lists: AssetLists): readonly ProtectedAsset[] {
  const found = lists.found.flat()
  return found.length > 0 ? found : requireAll(lists).flat()
}

/** Lists the protected assets of a domain, also those whose file can't be read now. */
export async function listProtectedAssets(domain: ProtectedDomain): Promise<readonly ProtectedAsset[]> {
  const sealedNames = (await namesIn(folderOf(domain))).filter(name => name.endsWith(extension))
  return Promise.all(
    sealedNames.map(async name => {
      const sealed = path.join(folderOf(domain), name)
      const stamp = await fileStamp(sealed).catch(() => '')
      return { domain, fileName: name.slice(0, -extension.length), sealed, stamp }
    }),
  )
}

/**
 * Returns the path of the encrypted file for an asset, even if there is none yet. Null when `fileName` is no plain file
 * name.
 */
export function sealedFileOf(domain: ProtectedDomain, fileName: string): string | null {
  return insideFolder(folderOf(domain), fileName) && insideFolder(folderOf(domain), fileName + extension)
}

/** Deletes an asset's encrypted file. If that fails, the asset appears again; all others still work. */
export async function forgetProtectedAsset({ sealed }: ProtectedAsset): Promise<void> {
  for (const file of [sealed, ownerFileOf(sealed)]) await removeWithRetry(file).catch(() => {})
}

/** Returns what `saveOwner` has stored for an encrypted file. Null for a file of the versions up to 2.5. */
export function ownerOf(sealed: string): Promise<string | null> {
  return readIfThere(ownerFileOf(sealed))
}

/** Records who may replace an encrypted file: the package that it comes with. */
export async function saveOwner(sealed: string, owner: string): Promise<void> {
  await replaceFile(ownerFileOf(sealed), owner)
}

function ownerFileOf(sealed: string): string {
  return `${sealed}.owner`
}

const extension = '.sealed'

function folderOf(domain: ProtectedDomain): string {
  return path.join(backendStateFolder(), 'protected_assets', domain)
}
