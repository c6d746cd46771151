import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { firstBytesOf } from '../../platform/file-lookup.ts'
import { readEach, requireAll } from '../../platform/read-each.ts'
import { sha256Of } from '../large-files.ts'
import type { InstalledPackage } from './installed-package.ts'
import { type PackageAsset, payloadPathOf } from './manifest.ts'

/**
 * Name of the file that marks a package as damaged. Only assets with a digest in the manifest can be damaged: a file
 * that the author forgot would be missing from a new download as well.
 */

const damageMarkFile = '.damaged'

/** Marks a package as damaged. A new download replaces the folder together with the mark. */
export async function markDamaged(packageFolder: string): Promise<void> {
  await writeFile(path.join(packageFolder, damageMarkFile), '').catch(() => {})
}

/** Returns true if files are missing or the package is marked. Doesn't read the files, since each list calls this. */
export function isDamaged(installed: InstalledPackage): boolean {
  const lost = installed.manifest.assets.filter(asset => digestsOf(asset).length > 0 && !fileOf(asset, installed))
  return lost.length > 0 || installed.has(damageMarkFile)
}

/**
 * Returns true if a file begins with zeros and has a wrong digest. A power cut leaves such files with the right size.
 */
export async function hasBlankFile(installed: InstalledPackage): Promise<boolean> {
  const checked = await readEach(installed.manifest.assets, async asset => {
    const [digest] = digestsOf(asset)
    const file = fileOf(asset, installed)
    if (!digest || !file || !(await beginsBlank(file))) return false
    return (await sha256Of(file)) !== digest
  })
  return checked.found.includes(true) || requireAll(checked).includes(true)
}

/** Checks a file in the store against the digests from its author. Marks the package as damaged if they differ. */
export async function matchesDigests(file: string, asset: Digested, store: string): Promise<boolean> {
  const digests = digestsOf(asset)
  const found = digests.length > 0 ? await sha256Of(file) : ''
  if (digests.every(digest => digest === found)) return true
  await markDamaged(packageFolderOf(file, store))
  return false
}

/** Returns the package's folder for any file in it. */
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
  return (await firstBytesOf(file, 16)).every(byte => byte === 0)
}
