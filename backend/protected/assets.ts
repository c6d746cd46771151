import path from 'node:path'
import { namesIn, readIfThere } from '../../platform/file-lookup.ts'
import { insideFolder, removeWithRetry, replaceFile } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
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

/** Lists all protected assets, also those whose file can't be read now. */
export async function listProtectedAssets(): Promise<readonly ProtectedAsset[]> {
  const lists = protectedDomains.map(async domain => {
    const names = await namesIn(folderOf(domain))
    const sealed = names.filter(name => name.endsWith(extension))
    return Promise.all(
      sealed.map(async name => {
        const sealed = path.join(folderOf(domain), name)
        const stamp = await fileStamp(sealed).catch(() => '')
        return { domain, fileName: name.slice(0, -extension.length), sealed, stamp }
      }),
    )
  })
  return (await Promise.all(lists)).flat()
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
