import { copyFile, mkdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { entriesIfReadable, entriesIn, statIfReadable } from '../../../platform/file-lookup.ts'
import { isSamePath } from '../../../platform/files.ts'
import { backendStateFolder } from '../../../platform/folders.ts'
import { errorText } from '../../../shared/results.ts'
import { log } from '../shared.ts'
import { appVersion } from '../version.ts'

export const RUNTIME_RECOVERY_BACKUP_LIMIT = 1

export const modelCacheFolder = () => path.join(backendStateFolder(), 'encrypted_cache')
const backupsFolder = () => path.join(backendStateFolder(), 'recovery_backups')

/**
 * Names of backups that were made before an update. Those of a reset are kept longer: they hold the only copy of the
 * user's changes, and "Restore Previous" brings it back.
 */
const updateBackupName = /^before-(update-.+|installer-update)$/
const resetBackupMs = 365 * 24 * 60 * 60_000
const cacheFile = /\.(cache|manifest)(\.bak)?$/

/**
 * Copies the model cache before an update continues with older model settings. Returns an empty text when there is
 * nothing to copy.
 */
export async function createRuntimeRecoveryBackup(reason: string): Promise<string> {
  const stamp = new Date().toISOString().replace(/[:.]/g, '-')
  const random = Math.random().toString(36).slice(2, 8)
  const folder = path.join(backupsFolder(), `before-update-${stamp}-${process.pid}-${random}`)
  const source = modelCacheFolder()
  const files = (await entriesIn(source))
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

/**
 * Deletes all but the newest `maxBackups` backups. `preserved` counts as the newest, and backups of a reset are left
 * alone for a year.
 */
export async function pruneRuntimeRecoveryBackups(
  preserved = '',
  maxBackups = RUNTIME_RECOVERY_BACKUP_LIMIT,
): Promise<{ readonly kept: number; readonly removed: number; readonly failed: number }> {
  const entries = (await entriesIfReadable(backupsFolder())).filter(entry => entry.isDirectory())
  const times = new Map<string, number>()
  for (const { name } of entries) {
    const folder = path.join(backupsFolder(), name)
    const found = await statIfReadable(folder)
    if (found) times.set(folder, found.mtimeMs)
  }
  const timeOf = (folder: string) => times.get(folder) ?? 0
  // a backup whose age can't be read is not in `times`, and stays
  const folders = [...times.keys()].filter(
    folder => updateBackupName.test(path.basename(folder)) || Date.now() - timeOf(folder) > resetBackupMs,
  )
  const rank = (folder: string) =>
    preserved && isSamePath(folder, preserved) ? Number.POSITIVE_INFINITY : timeOf(folder)
  const stale = folders.toSorted((a, b) => (rank(a) === rank(b) ? 0 : rank(b) - rank(a))).slice(Math.max(0, maxBackups))
  let failed = 0
  for (const folder of stale) {
    await rm(folder, { recursive: true }).catch(error => {
      failed += 1
      log().warn('[Update] Failed to remove stale recovery backup:', folder, errorText(error))
    })
  }
  return { kept: folders.length - stale.length, removed: stale.length - failed, failed }
}
