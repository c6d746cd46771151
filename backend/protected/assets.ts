import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { insideFolder, removePatiently } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { fileStamp } from '../models/encrypted-models.ts'

/**
 * Protected assets of packages: sealed on disk, each under the name by which VTube Studio knows it. VTube Studio sees them
 * while the runtime is up.
 */

export const protectedDomains = ['items', 'backgrounds', 'effects'] as const
export type ProtectedDomain = (typeof protectedDomains)[number]

export interface ProtectedAsset {
  readonly domain: ProtectedDomain
  readonly fileName: string
  readonly sealed: string
  /** Changes with the content. */
  readonly stamp: string
}

export function isProtectedDomain(domain: string): domain is ProtectedDomain {
  return (protectedDomains as readonly string[]).includes(domain)
}

export async function listProtectedAssets(): Promise<readonly ProtectedAsset[]> {
  const lists = protectedDomains.map(async domain => {
    const names = await readdir(folderOf(domain)).catch(() => [])
    const sealed = names.filter(name => name.endsWith(ending))
    return Promise.all(
      sealed.map(async name => {
        const file = path.join(folderOf(domain), name)
        return { domain, fileName: name.slice(0, -ending.length), sealed: file, stamp: await fileStamp(file) }
      }),
    )
  })
  return (await Promise.all(lists)).flat()
}

/** Where the sealed asset of this name lies, whether there is one or not; null when the name is no plain file name. */
export function sealedFileOf(domain: ProtectedDomain, fileName: string): string | null {
  return insideFolder(folderOf(domain), fileName) && insideFolder(folderOf(domain), fileName + ending)
}

/** One that cannot be removed now comes back; that must not keep all others from VTube Studio. */
export async function forgetProtectedAsset({ sealed }: ProtectedAsset): Promise<void> {
  await removePatiently(sealed).catch(() => {})
}

const ending = '.sealed'

function folderOf(domain: ProtectedDomain): string {
  return path.join(backendStateFolder(), 'protected_assets', domain)
}
