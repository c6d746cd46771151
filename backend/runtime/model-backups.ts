import { readFileSync } from 'node:fs'
import { copyFile, mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { isThereSync, namesIn, namesOnConnectedDisk } from '../../platform/file-lookup.ts'
import { replaceFile } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { type ReadResult, readEach, requireAll } from '../../platform/read-each.ts'
import { isRecord } from '../../shared/records.ts'
import { isDiskFull } from '../disk-errors.ts'
import { reasonTextOf } from '../failures.ts'
import { readJsonFile } from '../json-file.ts'
import { warnUser } from '../notices.ts'
import { cacheFile, cacheFolder, describe, modelIn, type SavedState } from './model-cache.ts'

/** Backs up the user's changes to encrypted models before a reset deletes them, and undoes resets. */

export interface Backup {
  readonly name: string
  /** Path of the backup. Null when the models have no saved changes. */
  readonly folder: string | null
  /** The models that may be changed now. */
  readonly models: readonly string[]
}

/**
 * Backs up the saved changes of these models. Leaves out a model whose changes can't be copied, and tells the user.
 * Throws when that applies to all, when their disk is disconnected, or when it is full.
 */
export async function backUpChanges(reason: string, models: readonly string[]): Promise<Backup> {
  await namesOnConnectedDisk(cacheFolder())
  const name = `${reason}-${nextBackupTime(await ownBackups())}`
  const folder = path.join(backupsFolder(), name)
  const target = filesOf(name)
  const { found, refused } = await readEach(models, async model => {
    const files = [cacheFile(model), `${cacheFile(model)}.bak`].filter(isThereSync)
    if (files.length > 0) await mkdir(target, { recursive: true })
    for (const file of files) await copyFile(file, path.join(target, path.basename(file)))
    return { model, hasFiles: files.length > 0 }
  })
  if (found.length === 0 || refused.some(({ error }) => isDiskFull(error))) {
    await rm(folder, { recursive: true, force: true })
    requireAll({ found, refused })
  }
  warnOfRefused(refused)
  const hasFiles = found.some(model => model.hasFiles)
  if (hasFiles) await untilOnDisk(target)
  return { name, folder: hasFiles ? folder : null, models: found.map(({ model }) => model) }
}

function warnOfRefused(refused: ReadResult<string, unknown>['refused']): void {
  for (const { element: model, error } of refused) {
    const { zh, en, ja } = reasonTextOf(error)
    warnUser({
      zh: `${model} 保持不变：现在无法备份为它保存的修改。${zh}`,
      en: `${model} stays as it is, since your saved changes to it cannot be backed up now. ${en}`,
      ja: `${model} はそのままです。保存済みの変更を今はバックアップできないためです。${ja}`,
    })
  }
}

/** Returns a time for a new backup's name that is later than all others, even if the clock was wrong for a while. */
function nextBackupTime(backups: readonly string[]): string {
  const last = Date.parse(timeIn(backups.at(-1) ?? ''))
  return new Date(Math.max(Date.now(), last + 1 || 0)).toISOString().replaceAll(':', '-')
}

/** Names of the backups made by resets and restores, oldest first. Updates make backups with other names. */
async function ownBackups(): Promise<readonly string[]> {
  const names = await namesIn(backupsFolder())
  return names
    .filter(name => /T[\d-]+\.\d{3}Z$/.test(name))
    .sort((one, other) => (timeIn(one) < timeIn(other) ? -1 : 1))
}

/** Returns the time in a backup's name in ISO 8601. */
function timeIn(backup: string): string {
  return backup.slice(-24).replace(/T(\d\d)-(\d\d)-/, 'T$1:$2:')
}

/** A backup whose models can be restored. */
export interface Reset {
  /** Name of the backup's folder. */
  readonly backup: string
  /** Time of the reset in ISO 8601. */
  readonly at: string
}

/** Finds the last reset of each model that can be undone, by the name of the model's saved changes. */
export async function findUndoableResets(): Promise<ReadonlyMap<string, Reset>> {
  const undoable = new Map<string, Reset>()
  for (const backup of (await ownResets()).toReversed()) {
    const candidates = (await modelsIn(backup)).filter(model => !undoable.has(model))
    const { found, refused } = await readEach(candidates, async model => (isUndoable(model, backup) ? [model] : []))
    // An older reset must not take the place of one that can't be read
    if (undoable.size === 0 && found.flat().length === 0) requireAll({ found, refused })
    for (const model of found.flat()) undoable.set(model, { backup, at: timeIn(backup) })
  }
  return undoable
}

/** True until a second session has changed the model since the reset, and only if the reset was not undone yet. */
function isUndoable(model: string, backup: string): boolean {
  const file = path.join(cacheFolder(), `${model}.cache`)
  return !isRestored(model, backup) && !isThereSync(`${file}.bak`)
}

function isRestored(model: string, backup: string): boolean {
  const file = path.join(filesOf(backup), `${model}.cache`)
  const backedUp = describe(file) ?? describe(`${file}.bak`)
  return backedUp === null || backedUp.session === describe(path.join(cacheFolder(), `${model}.cache`))?.session
}

/**
 * Restores the changes to a model that a reset has deleted. Changes saved since the reset become the state before the
 * last session.
 */
export async function undoReset(model: string, backup: string): Promise<void> {
  const file = path.join(cacheFolder(), `${model}.cache`)
  const replaced = isThereSync(file) ? readFileSync(file) : null
  await putBack(model, backup)
  if (replaced) await replaceFile(`${file}.bak`, replaced)
}

/**
 * Restores the changes to models that a reset has deleted, however much was changed since. Later resets are undone
 * first, so that what they have deleted becomes the state before.
 */
export async function undoResetsSince(backup: string, models: readonly string[]): Promise<void> {
  for (const reset of (await resetsSince(backup)).toReversed()) {
    const inReset = (await modelsIn(reset)).filter(model => models.includes(model) && !isRestored(model, reset))
    requireAll(await readEach(inReset, model => undoReset(model, reset)))
  }
}

/**
 * Returns the names of the models that were changed by this reset, or by resets of all models since. None when its
 * backup no longer exists.
 */
export async function modelsResetSince(backup: string): Promise<readonly string[]> {
  const resets = (await resetsSince(backup)).filter(reset => reset === backup || !reset.startsWith('reset-model'))
  return (await Promise.all(resets.map(modelsIn))).flat()
}

async function resetsSince(backup: string): Promise<readonly string[]> {
  const resets = await ownResets()
  return resets.includes(backup) ? resets.slice(resets.indexOf(backup)) : []
}

async function ownResets(): Promise<readonly string[]> {
  return (await ownBackups()).filter(name => name.startsWith('reset'))
}

/** States of models that a reset or restore has replaced. */
export interface ReplacedStates {
  readonly models: readonly string[]
  /** Name of the backup that holds them. */
  readonly backup: string
}

/** Finds the states that only backups hold, or that an earlier restore has replaced. The last replaced come first. */
export async function findReplacedStates(models: readonly SavedState[]): Promise<readonly ReplacedStates[]> {
  const [lastSave = ''] = models.map(({ savedAt }) => savedAt).sort((one, other) => (one > other ? -1 : 1))
  // Restores since the last change have replaced only states that the user has just seen
  const backups = (await ownBackups()).filter(name => !name.startsWith('restore') || timeIn(name) < lastSave)
  // A backup that can't be read now costs only itself
  const { found } = await readEach(backups.toReversed(), async backup => {
    const timeOf = (name: string) => describe(path.join(filesOf(backup), `${name}.cache`))?.savedAt
    return { backup, states: models.map(({ name }) => ({ name, savedAt: timeOf(name) })) }
  })
  const known = new Set(models.flatMap(({ name, savedAt, olderSavedAt }) => [name + savedAt, name + olderSavedAt]))
  return found.flatMap(({ backup, states }) => {
    const replaced = states.filter(({ name, savedAt }) => savedAt && !known.has(name + savedAt))
    for (const { name, savedAt } of replaced) known.add(name + savedAt)
    return replaced.length > 0 ? [{ backup, models: replaced.map(({ name }) => name) }] : []
  })
}

/** Restores all models of a backup after a failure. Keeps the backup if one of them can't be restored now. */
export async function putBackAll({ name, models }: Backup): Promise<void> {
  const { refused } = await readEach(models, model => putBack(model, name))
  if (refused.length === 0) await rm(path.join(backupsFolder(), name), { recursive: true, force: true })
}

/** Gives a model exactly the files that a backup holds of it. */
export async function putBack(model: string, backup: string): Promise<void> {
  const files = [`${model}.cache`, `${model}.cache.bak`].map(name => {
    const copy = path.join(filesOf(backup), name)
    return { file: path.join(cacheFolder(), name), content: isThereSync(copy) ? readFileSync(copy) : null }
  })
  for (const { file, content } of files) {
    if (content) await replaceFile(file, content)
    else await rm(file, { force: true })
  }
}

async function modelsIn(backup: string): Promise<readonly string[]> {
  return [...new Set((await namesIn(filesOf(backup))).map(modelIn))]
}

/** What "Restore Previous" has done. */
export interface Restore {
  readonly models: readonly string[]
  /** `reset`: undone a reset alone. `changes`: taken back changes. `reversal`: reversed the restore before. */
  readonly kind: 'reset' | 'changes' | 'reversal'
  /** Number of choices that the user has reversed since the last change. */
  readonly skipped: number
  /** Time in ISO 8601. Later changes to other models are taken back together with a reset. */
  readonly since: string
}

export interface LastRestore extends Restore {
  /** Name of the backup with the state before the restore. */
  readonly backup: string
  /** Time of the restore in ISO 8601. */
  readonly at: string
}

/** Null before the first restore. Leaves out restores from while the clock was wrong, since all changes seem older. */
export async function findLastRestore(): Promise<LastRestore | null> {
  const now = new Date().toISOString()
  for (const backup of (await ownBackups()).filter(name => timeIn(name) <= now).reverse()) {
    const restore = await readJsonFile(path.join(backupsFolder(), backup, restoreRecord))
    if (isRecord(restore) && Array.isArray(restore.models)) {
      return { ...(restore as unknown as Restore), backup, at: timeIn(backup) }
    }
  }
  return null
}

export async function rememberRestore(backup: string, restore: Restore): Promise<void> {
  await replaceFile(path.join(backupsFolder(), backup, restoreRecord), JSON.stringify(restore))
}
const restoreRecord = 'restored.json'

function filesOf(backup: string): string {
  return path.join(backupsFolder(), backup, 'encrypted_cache')
}

function backupsFolder(): string {
  return path.join(backendStateFolder(), 'recovery_backups')
}
