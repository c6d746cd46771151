import { readFileSync } from 'node:fs'
import { copyFile, mkdir } from 'node:fs/promises'
import path from 'node:path'
import { isThereSync, namesIn, namesOnConnectedDisk } from '../../platform/file-lookup.ts'
import { replaceFile } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { type ReadResult, readEach, requireAll } from '../../platform/read-each.ts'
import { reasonTextOf } from '../failures.ts'
import { warnUser } from '../notices.ts'
import { cacheFile, cacheFolder, deliveredState, describe, modelIn } from './model-cache.ts'

/** Backs up the user's changes to encrypted models before a reset deletes them, and undoes resets. */

export interface Backup {
  /** Null when the models have no saved changes. */
  readonly folder: string | null
  /** The models that may be changed now. */
  readonly models: readonly string[]
}

/**
 * Backs up the saved changes of these models. Leaves out a model whose changes can't be copied, and tells the user.
 * Throws when that applies to all, or when their disk is disconnected.
 */
export async function backUpChanges(reason: string, models: readonly string[]): Promise<Backup> {
  await namesOnConnectedDisk(cacheFolder())
  const backup = `${reason}-${nextBackupTime(await ownBackups())}`
  const target = filesOf(backup)
  const { found, refused } = await readEach(models, async model => {
    const files = [cacheFile(model), `${cacheFile(model)}.bak`].filter(isThereSync)
    if (files.length > 0) await mkdir(target, { recursive: true })
    for (const file of files) await copyFile(file, path.join(target, path.basename(file)))
    return { model, hasFiles: files.length > 0 }
  })
  if (found.length === 0) requireAll({ found, refused })
  warnOfRefused(refused)
  const hasFiles = found.some(model => model.hasFiles)
  if (hasFiles) await untilOnDisk(target)
  return { folder: hasFiles ? path.join(backupsFolder(), backup) : null, models: found.map(({ model }) => model) }
}

function warnOfRefused(refused: ReadResult<string, unknown>['refused']): void {
  for (const { element: model, error } of refused) {
    const { zh, en, ja } = reasonTextOf(error)
    warnUser({
      zh: `${model} 保持不变：现在无法读取为它保存的修改。${zh}`,
      en: `${model} stays as it is, since your saved changes to it cannot be read now. ${en}`,
      ja: `${model} はそのままです。保存済みの変更を今は読み取れないためです。${ja}`,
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

/** A reset whose deleted changes can be restored. */
export interface UndoableReset {
  /** Time of the reset in ISO 8601. */
  readonly at: string
  readonly states: ReadonlyMap<string, DeletedState>
}

/** The state of one model before a reset. */
interface DeletedState {
  /** Folder of the backup that holds it. */
  readonly folder: string
  /** File with what a second reset has deleted of the same model; or null. */
  readonly newer: string | null
}

/**
 * Finds the last reset of any of these models that can still be undone; null when there is none. `models` are names of
 * saved changes. A second reset of all models doesn't bury the first: see `withEarlierResets`.
 */
export async function findUndoableReset(models: readonly string[]): Promise<UndoableReset | null> {
  const resets = (await ownBackups()).filter(name => name.startsWith('reset')).reverse()
  const resetLater = new Set<string>()
  for (const [index, reset] of resets.entries()) {
    const folder = filesOf(reset)
    const backedUp = await modelsIn(folder)
    const candidates = backedUp.filter(model => !resetLater.has(model))
    const { found, refused } = await readEach(candidates, async model => (isUndoable(model, folder) ? [model] : []))
    const undoable = found.flat()
    if (undoable.length === 0) requireAll({ found, refused })
    warnOfRefused(refused)
    for (const model of backedUp) resetLater.add(model)
    if (!undoable.some(model => models.includes(model))) continue
    const states = new Map(undoable.map(model => [model, { folder, newer: null }]))
    const isOfAll = !isOfOneModel(reset)
    return {
      at: timeIn(reset),
      states: isOfAll ? await withEarlierResets(states, resetLater, resets.slice(index + 1)) : states,
    }
  }
  return null
}

/**
 * Goes back to earlier resets of all models. A model gets its state before them if it was used in at most one session
 * since: like after a reset, that session is not yet a state that the user has settled for.
 */
async function withEarlierResets(
  found: ReadonlyMap<string, DeletedState>,
  resetLater: ReadonlySet<string>,
  earlierResets: readonly string[],
): Promise<ReadonlyMap<string, DeletedState>> {
  const states = new Map(found)
  const settled = new Set([...resetLater].filter(model => !found.has(model)))
  for (const reset of earlierResets) {
    const folder = filesOf(reset)
    for (const model of (await modelsIn(folder)).filter(name => !settled.has(name))) {
      const later = states.get(model)
      const isSettled = later ? isThereSync(path.join(later.folder, `${model}.cache.bak`)) : !isUndoable(model, folder)
      if (isSettled || isOfOneModel(reset)) {
        settled.add(model)
        continue
      }
      const newer = later ? (later.newer ?? path.join(later.folder, `${model}.cache`)) : null
      states.set(model, { folder, newer })
    }
  }
  return states
}

function isOfOneModel(reset: string): boolean {
  return reset.startsWith('reset-model')
}

async function modelsIn(folder: string): Promise<readonly string[]> {
  return [...new Set((await namesIn(folder)).map(modelIn))]
}

/** True until a second session has saved changes since the reset, and only if the reset was not undone yet. */
function isUndoable(model: string, folder: string): boolean {
  const backedUp = describe(path.join(folder, `${model}.cache`)) ?? describe(path.join(folder, `${model}.cache.bak`))
  const file = path.join(cacheFolder(), `${model}.cache`)
  return backedUp !== null && backedUp.session !== describe(file)?.session && !isThereSync(`${file}.bak`)
}

/**
 * Restores the changes that a reset has deleted, for those of its models that are in `models`. Changes saved since the
 * reset become the state before the last session. With `isReversible`, a model without such changes gets its delivered
 * state there. Returns the restored models.
 */
export async function undoReset(
  { states }: UndoableReset,
  models: readonly string[],
  isReversible: boolean,
): Promise<readonly string[]> {
  const wanted = [...states].filter(([model]) => models.includes(model))
  const results = await readEach(wanted, async ([model, { folder, newer }]) => {
    const file = path.join(cacheFolder(), `${model}.cache`)
    const replaced = [file, newer].find(candidate => candidate !== null && isThereSync(candidate))
    const stateBefore = replaced ? readFileSync(replaced) : isReversible ? deliveredState(model) : null
    for (const name of (await namesIn(folder)).filter(name => modelIn(name) === model)) {
      await replaceFile(path.join(cacheFolder(), name), readFileSync(path.join(folder, name)))
    }
    if (stateBefore) await replaceFile(`${file}.bak`, stateBefore)
    return model
  })
  return requireAll(results)
}

function filesOf(backup: string): string {
  return path.join(backupsFolder(), backup, 'encrypted_cache')
}

function backupsFolder(): string {
  return path.join(backendStateFolder(), 'recovery_backups')
}
