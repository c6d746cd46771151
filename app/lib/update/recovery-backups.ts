import { copyFile, mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isSamePath } from '../../../platform/files.ts'
import { backendStateFolder } from '../../../platform/folders.ts'
import { errorText } from '../../../shared/results.ts'
import { log } from '../shared.ts'
import { appVersion } from '../version.ts'

export const RUNTIME_RECOVERY_BACKUP_LIMIT = 1

export const modelCacheFolder = () => path.join(backendStateFolder(), 'encrypted_cache')
const backupsFolder = () => path.join(backendStateFolder(), 'recovery_backups')

/** The user has read where those of a reset are, and can undo it. */
const ofUpdates = /^before-(update-.+|installer-update)$/
const timeToUndo = 7 * 24 * 60 * 60_000
const cacheFile = /\.(cache|manifest)(\.bak)?$/

/** Copies the model cache before an update goes on with older settings. An empty text when there is none. */
export async function createRuntimeRecoveryBackup(reason: string): Promise<string> {
  const stamp = new Date().toISOString().replace(/[:.]/g, '-')
  const random = Math.random().toString(36).slice(2, 8)
  const folder = path.join(backupsFolder(), `before-update-${stamp}-${process.pid}-${random}`)
  const source = modelCacheFolder()
  const files = (await readdir(source, { withFileTypes: true }).catch(() => []))
    .filter(entry => entry.isFile() && cacheFile.test(entry.name))
    .map(entry => entry.name)
  if (files.length === 0) return ''
  try {
    const copies = path.join(folder, 'encrypted_cache')
    await mkdir(copies, { recursive: true })
    for (const name of files) await copyFile(path.join(source, name), path.join(copies, name))
    const record = { createdAt: new Date().toISOString(), launcherVersion: appVersion(), source, reason }
    await writeFile(path.join(folder, 'recovery.json'), JSON.stringify(record, null, 2))
    await pruneRuntimeRecoveryBackups(folder)
    return folder
  } catch (error) {
    await rm(folder, { recursive: true, force: true }).catch(() => {})
    throw error
  }
}

/** Keeps the newest backups of all, and the preserved one before all others; a reset can be undone for some days. */
export async function pruneRuntimeRecoveryBackups(
  preserved = '',
  most = RUNTIME_RECOVERY_BACKUP_LIMIT,
): Promise<{ readonly kept: number; readonly removed: number; readonly failed: number }> {
  const entries = await readdir(backupsFolder(), { withFileTypes: true }).catch(() => [])
  const found = entries.filter(entry => entry.isDirectory()).map(entry => path.join(backupsFolder(), entry.name))
  const times = new Map(await Promise.all(found.map(async folder => [folder, await changeTimeOf(folder)] as const)))
  const timeOf = (folder: string) => times.get(folder) ?? 0
  const folders = found.filter(
    folder => ofUpdates.test(path.basename(folder)) || Date.now() - timeOf(folder) > timeToUndo,
  )
  const rank = (folder: string) =>
    preserved && isSamePath(folder, preserved) ? Number.POSITIVE_INFINITY : timeOf(folder)
  const stale = folders.toSorted((a, b) => (rank(a) === rank(b) ? 0 : rank(b) - rank(a))).slice(Math.max(0, most))
  let failed = 0
  for (const folder of stale) {
    await rm(folder, { recursive: true }).catch(error => {
      failed += 1
      log().warn('[Update] Failed to remove stale recovery backup:', folder, errorText(error))
    })
  }
  return { kept: folders.length - stale.length, removed: stale.length - failed, failed }
}

function changeTimeOf(folder: string): Promise<number> {
  return stat(folder).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  )
}
