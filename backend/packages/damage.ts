import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { beginningOf } from '../../platform/files.ts'
import { sha256Of } from '../large-files.ts'
import type { InstalledPackage } from './installed-package.ts'
import { type PackageAsset, payloadPathOf } from './manifest.ts'

/**
 * What a power cut, a virus scanner or the user has left of a package. Only what the manifest gives a digest for was there
 * once: a file that the author has forgotten would be missing from another download, too.
 */

const mark = '.damaged'

/** Leaves word in the package's folder. A new copy of the package takes the place of both. */
export async function noteDamage(packageFolder: string): Promise<void> {
  await writeFile(path.join(packageFolder, mark), '').catch(() => {})
}

/** Asked for each list, so it looks at no file. */
export function isDamaged(installed: InstalledPackage): boolean {
  const lost = installed.manifest.assets.filter(asset => digestsOf(asset).length > 0 && !fileOf(asset, installed))
  return lost.length > 0 || installed.has(mark)
}

/** Finds what looks as it should until it is used: files of the right length with nothing in them. */
export async function hasBlankFile(installed: InstalledPackage): Promise<boolean> {
  for (const asset of installed.manifest.assets) {
    const [digest] = digestsOf(asset)
    const file = fileOf(asset, installed)
    if (digest && file && (await beginsBlank(file)) && (await sha256Of(file)) !== digest) return true
  }
  return false
}

/** Whether a file in the store is what its author has packed. Leaves word when it is not. */
export async function isAsPacked(file: string, asset: Digested, store: string): Promise<boolean> {
  const digests = digestsOf(asset)
  const found = digests.length > 0 ? await sha256Of(file) : ''
  if (digests.every(digest => digest === found)) return true
  await noteDamage(packageFolderOf(file, store))
  return false
}

/** Each package has a folder of its own in the store. */
export function packageFolderOf(file: string, store: string): string {
  return path.join(store, path.relative(store, file).split(path.sep)[0] ?? '')
}

export function digestsOf({ sha256, payload }: Digested): readonly string[] {
  return [sha256, payload.sha256].map(digest => digest.trim().toLowerCase()).filter(Boolean)
}

interface Digested {
  readonly sha256: string
  readonly payload: { readonly sha256: string }
}

function fileOf(asset: PackageAsset, installed: InstalledPackage): string | undefined {
  return installed.resolve(payloadPathOf(asset))
}

async function beginsBlank(file: string): Promise<boolean> {
  return (await beginningOf(file, 16)).every(byte => byte === 0)
}
