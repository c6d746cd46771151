import { readFileSync, renameSync, rmSync } from 'node:fs'
import { copyFile, mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import {
  isThereSync,
  namesIfReadable,
  namesIn,
  namesOnConnectedDisk,
  untilAllowedSync,
} from '../../platform/file-lookup.ts'
import { isTemporaryName, keepAsSync, ownFileName, replaceFile } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { textOf } from '../../shared/records.ts'
import type { Text } from '../../shared/text.ts'
import { reasonTextOf } from '../failures.ts'
import {
  DamagedFile,
  formatSignature,
  isOtherFormat,
  readDescription,
  readEntries,
  type SealedEntry,
  seal,
} from '../models/sealed-file.ts'
import { warnUser } from '../notices.ts'

/**
 * Stores the user's changes to encrypted models: `<name>.cache` holds the files that differ from the model file,
 * `<name>.cache.bak` the state before the last session. Files of other launcher versions with another format are kept,
 * and ours get another name.
 */

/** State of the saved changes that are left after the newest ones were lost. */
export interface FallbackCache {
  readonly state: 'verified' | 'partial' | 'absent' | 'invalid' | 'unknown'
  readonly oldestSavedAt?: string
  readonly newestSavedAt?: string
}

/**
 * Saves the changes of a session. Changes saved earlier in the same session are replaced; those of the session before
 * are kept as `.bak`.
 */
export async function saveChanges(model: string, session: string, changes: readonly SealedEntry[]): Promise<void> {
  const file = cacheFile(model)
  if (isThereSync(file) && describe(file)?.session !== session) {
    // A damaged file must not replace an intact backup
    if (readIfIntact(file)) await replaceFile(`${file}.bak`, readFileSync(file))
    else setAside(file)
  }
  await replaceFile(file, seal({ model, session, savedAt: new Date().toISOString() }, changes))
}

/**
 * Returns the newest changes that can be read; an empty list if the model was never changed. Renames a damaged file,
 * and tells the user which older state is used.
 */
export function loadChanges(model: string): SealedEntry[] {
  const file = cacheFile(model)
  const newest = readIfIntact(file)
  if (newest) return newest
  const before = readIfIntact(`${file}.bak`)
  const isDamaged = isThereSync(file)
  if (isDamaged || before) {
    const aside = isDamaged ? setAside(file) : null
    warnUser(newestChangesLost(model, before && describe(`${file}.bak`)?.savedAt, aside))
    // These are the newest changes now, so the next start has nothing to tell
    if (before) keepAsSync(`${file}.bak`, file)
  } else if (file !== defaultCacheFile(model)) {
    warnUser(changesOfOtherVersion(model))
  }
  return before ?? []
}

/** Tells the user when the disk with the saved changes is disconnected: `loadChanges` then finds none. */
export async function warnIfDisconnected(): Promise<void> {
  try {
    await namesOnConnectedDisk(cacheFolder())
  } catch (error) {
    const { zh, en, ja } = reasonTextOf(error)
    warnUser({
      zh: `无法读取已保存的模型修改，加密模型从原始状态开始。${zh}`,
      en: `The saved changes to encrypted models cannot be read, so the models start as they were delivered. ${en}`,
      ja: `暗号化モデルの保存済みの変更を読み取れないため、モデルは元の状態から始まります。${ja}`,
    })
  }
}

function setAside(file: string): string {
  const aside = `${file}.corrupt.bak`
  rmSync(aside, { recursive: true, force: true })
  renameSync(file, aside)
  return aside
}

function newestChangesLost(model: string, savedAt: string | null | undefined, aside: string | null): Text {
  const time = savedAt?.slice(0, 16).replace('T', ' ')
  const [zh, en, ja] = time
    ? [`已改用 ${time} (UTC) 保存的修改`, `Those of ${time} (UTC) are used`, `${time} (UTC) の変更を使用します`]
    : ['模型恢复为原始状态', 'The model starts as it was delivered', 'モデルは元の状態から始まります']
  if (aside === null) {
    return {
      zh: `${model}：最近保存的修改不见了，可能被杀毒软件移走。${zh}`,
      en: `${model}: the newest saved changes are missing. A virus scanner may have moved them. ${en}`,
      ja: `${model}：最新の変更データが見つかりません。ウイルス対策ソフトが移動した可能性があります。${ja}`,
    }
  }
  return {
    zh: `${model}：最近保存的修改已损坏。${zh}。损坏的文件保存为 ${aside}`,
    en: `${model}: the newest saved changes are damaged. ${en}. The damaged file is kept as ${aside}`,
    ja: `${model}：最新の変更データが破損しています。${ja}。破損したファイルは ${aside} として残してあります`,
  }
}

function changesOfOtherVersion(model: string): Text {
  return {
    zh: `${model}：其他版本的启动器保存的修改在此无法使用，已原样保留。模型从原始状态开始`,
    en: `${model}: what another version of the launcher has saved cannot be used here. It stays, and the model starts as it was delivered`,
    ja: `${model}：別のバージョンのランチャーが保存した変更はここでは使用できません。変更はそのまま残し、モデルは元の状態から始まります`,
  }
}

/**
 * Finds out which saved changes are left. Doesn't throw, since the runtime is already released and the stop must not
 * fail.
 */
export function fallbackOf(models: readonly string[]): FallbackCache {
  try {
    return findFallback(models)
  } catch {
    return { state: 'unknown' }
  }
}

function findFallback(models: readonly string[]): FallbackCache {
  const changedFiles = models.filter(hasChanges).map(cacheFile)
  if (changedFiles.length === 0) return { state: 'absent' }
  const usable = changedFiles.flatMap(file => [file, `${file}.bak`].find(candidate => readIfIntact(candidate)) ?? [])
  const times = usable.map(file => describe(file)?.savedAt ?? '').sort()
  const state = usable.length === changedFiles.length ? 'verified' : usable.length > 0 ? 'partial' : 'invalid'
  return times.length > 0 ? { state, oldestSavedAt: times[0], newestSavedAt: times.at(-1) } : { state }
}

/**
 * Swaps the newest changes with the state before the last session. Returns false when there is no such state: the model
 * then starts from its model file. A second call swaps them back.
 */
export async function exchangeStates(model: string): Promise<boolean> {
  const file = cacheFile(model)
  const changesBefore = readIfIntact(`${file}.bak`)
  const before = changesBefore ? readFileSync(`${file}.bak`) : seal({ model, session: '', savedAt: '' }, [])
  const newest = isThereSync(file) ? readFileSync(file) : null
  // Neither state may be lost when the disk is full or refuses one of the two files
  if (newest) await replaceFile(`${file}.bak`, newest)
  try {
    await replaceFile(file, before)
  } catch (error) {
    if (newest) await replaceFile(`${file}.bak`, before)
    throw error
  }
  if (!newest) await rm(`${file}.bak`, { force: true })
  return (changesBefore ?? []).length > 0
}

/** Deletes a model's saved changes, so that it starts from its model file. */
export async function forgetChanges(model: string): Promise<void> {
  await rm(`${cacheFile(model)}.bak`, { force: true })
  await rm(cacheFile(model), { force: true })
}

/** Deletes temporary files of a process that was killed while it saved. Call this only while no other process saves. */
export async function removeUnfinished(): Promise<void> {
  const names = await namesIfReadable(cacheFolder())
  for (const name of names.filter(isTemporaryName)) await rm(path.join(cacheFolder(), name), { force: true })
}

/** Returns the names of all models with saved changes. */
export async function changedModels(): Promise<string[]> {
  const names = await namesOnConnectedDisk(cacheFolder())
  const ours = names.filter(name => isCacheFile.test(name) && !isOtherFormat(path.join(cacheFolder(), name)))
  return [...new Set(ours.map(modelIn))]
}
const isCacheFile = /.\.cache(\.bak)?$/

export function hasChanges(model: string): boolean {
  const file = cacheFile(model)
  return isThereSync(file) || isThereSync(`${file}.bak`)
}

/**
 * Backs up the saved changes of these models. Returns the folder, or null when there are none. Throws when their disk
 * is disconnected.
 */
export async function backUpChanges(reason: string, models: readonly string[]): Promise<string | null> {
  await namesOnConnectedDisk(cacheFolder())
  const files = models.map(cacheFile).flatMap(file => [file, `${file}.bak`].filter(isThereSync))
  if (files.length === 0) return null
  const backup = path.join(backupsFolder(), `${reason}-${nextBackupTime(await ownBackups())}`)
  const target = path.join(backup, 'encrypted_cache')
  await mkdir(target, { recursive: true })
  for (const file of files) await copyFile(file, path.join(target, path.basename(file)))
  await untilOnDisk(target)
  return backup
}

/** Returns a time for a new backup's name that is later than all others, even if the clock was wrong for a while. */
function nextBackupTime(backups: readonly string[]): string {
  const last = (backups.at(-1) ?? '').slice(-24).replace(/T(\d\d)-(\d\d)-/, 'T$1:$2:')
  return new Date(Math.max(Date.now(), Date.parse(last) + 1 || 0)).toISOString().replaceAll(':', '-')
}

/** Names of the backups made by resets and restores, oldest first. Updates make backups with other names. */
async function ownBackups(): Promise<readonly string[]> {
  const names = await namesIn(backupsFolder())
  const timeIn = (name: string) => name.slice(-24)
  return names
    .filter(name => /T[\d-]+\.\d{3}Z$/.test(name))
    .sort((one, other) => (timeIn(one) < timeIn(other) ? -1 : 1))
}

/** A reset whose deleted changes can be restored. */
export interface UndoableReset {
  readonly models: readonly string[]
  /** Folder of the backup with the deleted changes. */
  readonly folder: string
}

/** Finds the last reset of any of these models that can still be undone; null when there is none. */
export async function findUndoableReset(models: readonly string[]): Promise<UndoableReset | null> {
  const wanted = models.map(model => modelIn(path.basename(cacheFile(model))))
  const resetLater = new Set<string>()
  for (const backup of (await ownBackups()).filter(name => name.startsWith('reset')).reverse()) {
    const folder = path.join(backupsFolder(), backup, 'encrypted_cache')
    const backedUp = [...new Set((await namesIn(folder)).map(modelIn))].filter(model => !resetLater.has(model))
    const undoable = backedUp.filter(model => isUndoable(model, folder))
    if (undoable.some(model => wanted.includes(model))) return { models: undoable, folder }
    for (const model of backedUp) resetLater.add(model)
  }
  return null
}

/** True until a second session has saved changes since the reset, and only if the reset was not undone yet. */
function isUndoable(model: string, folder: string): boolean {
  const backedUp = describe(path.join(folder, `${model}.cache`)) ?? describe(path.join(folder, `${model}.cache.bak`))
  const file = path.join(cacheFolder(), `${model}.cache`)
  return backedUp !== null && backedUp.session !== describe(file)?.session && !isThereSync(`${file}.bak`)
}

/**
 * Restores the changes that a reset has deleted. Changes saved since the reset become the state before the last
 * session.
 */
export async function undoReset({ models, folder }: UndoableReset): Promise<void> {
  const backedUp = await namesIn(folder)
  for (const model of models) {
    const file = path.join(cacheFolder(), `${model}.cache`)
    const newerChanges = isThereSync(file) ? readFileSync(file) : null
    for (const name of backedUp.filter(name => modelIn(name) === model)) {
      await replaceFile(path.join(cacheFolder(), name), readFileSync(path.join(folder, name)))
    }
    if (newerChanges) await replaceFile(`${file}.bak`, newerChanges)
  }
}

function backupsFolder(): string {
  return path.join(backendStateFolder(), 'recovery_backups')
}

function modelIn(fileName: string): string {
  return fileName.replace(/\.cache(\.bak)?$/, '')
}

function cacheFolder(): string {
  return path.join(backendStateFolder(), 'encrypted_cache')
}

function cacheFile(model: string): string {
  const defaultFile = defaultCacheFile(model)
  const belongsToOtherVersion = isOtherFormat(defaultFile) || isOtherFormat(`${defaultFile}.bak`)
  return belongsToOtherVersion ? defaultCacheFile(`${ownFileName(model)}.${formatSignature}`) : defaultFile
}

function defaultCacheFile(model: string): string {
  return path.join(cacheFolder(), `${ownFileName(model)}.cache`)
}

function describe(file: string): { readonly session: string; readonly savedAt: string } | null {
  return unlessUnusable(() => {
    const { session, savedAt } = untilAllowedSync(() => readDescription(file))
    return { session: textOf(session), savedAt: textOf(savedAt) }
  })
}

function readIfIntact(file: string): SealedEntry[] | null {
  return unlessUnusable(() => [...readEntries(file)])
}

/** Returns null for a missing or damaged file. Throws when the system refuses access, since the file may be intact. */
function unlessUnusable<Content>(read: () => Content): Content | null {
  try {
    return read()
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    // `EIO` is a bad sector
    if (error instanceof DamagedFile || ['ENOENT', 'EISDIR', 'EIO'].includes(code)) return null
    throw error
  }
}
