import { createHash, randomUUID } from 'node:crypto'
import { copyFile, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isMissing, lstatIfThere, realpathIfThere } from '../../platform/file-lookup.ts'
import { renameWithRetry } from '../../platform/files.ts'
import type { Parameters } from './parameters.ts'
import { fullPath, isSameName } from './paths.ts'

export interface Replacement {
  readonly success: true
  readonly unchanged: boolean
  readonly path: string
  /** Copy of the earlier uninstaller; empty when there was none. */
  readonly backup?: string
  readonly sha256: string
}

/** Replaces an earlier version's uninstaller by this package's: earlier ones ended all programs of the same name. */
export async function replaceUninstaller(parameters: Parameters): Promise<Replacement> {
  const [folder, source, target] = [parameters.InstallDir, parameters.SafeUninstaller, parameters.UninstallerPath].map(
    fullPath,
  ) as [string, string, string]
  await requireUninstaller(folder, source, target)
  const content = await readFile(source)
  const sha256 = digestOf(content)
  const earlier = await readFile(target).catch(ignoreMissing)
  if (earlier && digestOf(earlier) === sha256) return { success: true, unchanged: true, path: target, sha256 }

  const id = randomUUID().replaceAll('-', '')
  const copy = path.join(folder, `.tvr-safe-uninstaller-${id}.tmp`)
  const backup = earlier ? path.join(folder, `.tvr-legacy-uninstaller-${id}.bak`) : ''
  try {
    await writeFile(copy, content, { flag: 'wx', flush: true })
    if (digestOf(await readFile(copy)) !== sha256) {
      throw new Error('Safe uninstaller temporary copy failed hash verification.')
    }
    // Copy instead of renaming, so that there is always an uninstaller
    if (backup) await copyFile(target, backup)
    await renameWithRetry(copy, target).catch(async error => {
      if (backup) await rm(backup, { force: true })
      throw error
    })
  } finally {
    await rm(copy, { force: true })
  }
  if (digestOf(await readFile(target)) !== sha256) {
    throw new Error('Installed safe uninstaller failed final hash verification.')
  }
  return { success: true, unchanged: false, path: target, backup, sha256 }
}

/** Throws unless the target is an uninstaller in the installation folder: the path comes from the registry. */
async function requireUninstaller(folder: string, source: string, target: string): Promise<void> {
  if (!folder || !source || !target) {
    throw new Error('InstallDir, SafeUninstaller and UninstallerPath must be absolute paths.')
  }
  const given = await lstatIfThere(source)
  if (!given || given.isDirectory()) throw new Error(`Safe uninstaller does not exist: ${source}`)
  if (!given.isFile()) throw new Error('Safe uninstaller must not be a reparse point.')
  // The user may have moved the folder to another disk, with a link in its place
  const [realFolder, realParent] = await Promise.all([folder, path.dirname(target)].map(realpathIfThere))
  if (!realFolder) throw new Error('Registered installation directory is missing or is a reparse point.')
  if (!realParent || !isSameName(realParent, realFolder)) {
    throw new Error('Registered uninstaller is outside its exact installation directory.')
  }
  if (!/^uninstall( .+)?\.exe$/i.test(path.basename(target))) {
    throw new Error(`Refusing unexpected uninstaller name: ${path.basename(target)}`)
  }
  const present = await lstatIfThere(target)
  if (present && !present.isFile()) throw new Error('Registered uninstaller target is not a regular file.')
}

function digestOf(content: Buffer): string {
  return createHash('sha256').update(content).digest('hex').toUpperCase()
}

function ignoreMissing(error: unknown): null {
  if (!isMissing(error)) throw error
  return null
}
