import { readFileSync, renameSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { isThereSync, namesIfReadable, namesOnConnectedDisk, untilAllowedSync } from '../../platform/file-lookup.ts'
import { isTemporaryName, keepAsSync, ownFileName, replaceFile, replaceFileIf } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { readEach } from '../../platform/read-each.ts'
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
import { areSameChanges } from './resaved-settings.ts'

/**
 * Stores the user's changes to encrypted models: `<name>.cache` holds the files that differ from the model file,
 * `<name>.cache.bak` the state before the last session. Files of other launcher versions with another format are kept,
 * and ours get another name.
 */

/** The user's changes to a model. */
export interface ModelChanges {
  readonly files: readonly SealedEntry[]
  /** Expressions of the model version that was changed. Null when an older version of the launcher saved the changes. */
  readonly expressions: readonly string[] | null
}

/** State of the saved changes that are left after the newest ones were lost. */
export interface FallbackCache {
  readonly state: 'verified' | 'partial' | 'absent' | 'invalid' | 'unknown'
  readonly oldestSavedAt?: string
  readonly newestSavedAt?: string
}

/**
 * Saves the changes of a session. Changes saved earlier in the same session are replaced; those of the session before
 * are kept as `.bak`. A session without a change of the user keeps the state, session and time of the one before.
 */
export async function saveChanges(model: string, session: string, { files, expressions }: ModelChanges): Promise<void> {
  if (files.length === 0 && !hasChanges(model)) return
  const file = cacheFile(model)
  const before = describe(file)
  const changesBefore = before && before.session !== session ? readIfIntact(file) : null
  const isUnchanged =
    before !== null && changesBefore !== null && areSameChanges(changesBefore, files, before.expressions)
  const state = isUnchanged ? before : { session, savedAt: new Date().toISOString() }
  const content = seal({ model, session: state.session, savedAt: state.savedAt, expressions }, files)
  // Write the copy last: a virus scanner then checks both new files at the same time
  await replaceFileIf(file, content, async () => {
    await keepStateBefore(file, state.session)
    return true
  })
}

/**
 * Keeps the changes of an earlier session as `.bak`. Without such changes the older `.bak` stays, since a reset brings
 * back the delivered state at any time.
 */
async function keepStateBefore(file: string, session: string): Promise<void> {
  if (!isThereSync(file) || describe(file)?.session === session) return
  const before = readIfIntact(file)
  // A damaged file must not replace an intact backup
  if (!before) setAside(file)
  else if (before.length > 0) await replaceFile(`${file}.bak`, readFileSync(file))
}

/**
 * Returns the newest changes that can be read; an empty list if the model was never changed. Renames a damaged file,
 * and tells the user which older state is used.
 */
export function loadChanges(model: string): ModelChanges {
  const files = loadChangedFiles(model)
  return { files, expressions: describe(cacheFile(model))?.expressions ?? null }
}

function loadChangedFiles(model: string): SealedEntry[] {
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
  const before = changesBefore ? readFileSync(`${file}.bak`) : deliveredState(model)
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

/** Returns the content of a file with changes for a model that has none. */
function deliveredState(model: string): Buffer {
  return seal({ model, session: '', savedAt: '' }, [])
}

/** Deletes a model's saved changes, so that it starts from its model file. */
export async function forgetChanges(model: string): Promise<void> {
  await rm(`${cacheFile(model)}.bak`, { force: true })
  await rm(cacheFile(model), { force: true })
}

/** Deletes temporary files of a process that was killed while it saved. Call this only while no other process saves. */
export async function removeUnfinished(): Promise<void> {
  const names = await namesIfReadable(cacheFolder())
  // A temporary file that can't be deleted only takes up space
  await readEach(names.filter(isTemporaryName), name => rm(path.join(cacheFolder(), name), { force: true }))
}

/** True when a restore has given the model its delivered state. The user's changes are then the state before. */
export function isAsDelivered(model: string): boolean {
  try {
    return describe(cacheFile(model))?.savedAt === ''
  } catch {
    // The user's changes may be in the file that can't be read now
    return false
  }
}

/** Returns the names of all models with saved changes. */
export async function changedModels(): Promise<string[]> {
  const names = (await namesOnConnectedDisk(cacheFolder())).filter(name => /.\.cache(\.bak)?$/.test(name))
  // Include files that can't be read now: `backUpChanges` then tells the user about their models
  const { found, refused } = await readEach(names, async name => {
    return isOtherFormat(path.join(cacheFolder(), name)) ? [] : [name]
  })
  return [...new Set([...found.flat(), ...refused.map(({ element }) => element)].map(modelIn))]
}

/** Whether the user's changes to a model are saved, and when. */
export interface SavedState {
  /** Name of the files with the changes, without extension. */
  readonly name: string
  readonly hasChanges: boolean
  /** Time of the state before the last session; empty without one. */
  readonly olderSavedAt: string
  /** True when a restore has replaced a newer state, which is saved in place of the older one. */
  readonly isRestored: boolean
  /** The session that has made the newest changes, and the time of its last save in ISO 8601; empty without changes. */
  readonly session: string
  readonly savedAt: string
}

/** Changes that can't be read now count as existing: `backUpChanges` then tells the user. */
export function savedStateOf(model: string): SavedState {
  try {
    const file = cacheFile(model)
    const { session, savedAt } = describe(file) ?? { session: '', savedAt: '' }
    const name = modelIn(path.basename(file))
    const before = describe(`${file}.bak`)?.savedAt ?? ''
    const isRestored = before > savedAt
    return { name, hasChanges: hasChanges(model), olderSavedAt: isRestored ? '' : before, isRestored, session, savedAt }
  } catch {
    return { name: ownFileName(model), hasChanges: true, olderSavedAt: '', isRestored: false, session: '', savedAt: '' }
  }
}

function hasChanges(model: string): boolean {
  const file = cacheFile(model)
  return isThereSync(file) || isThereSync(`${file}.bak`)
}

/** Returns the name under which a model's changes are stored, from the name of a file with them. */
export function modelIn(fileName: string): string {
  return fileName.replace(/\.cache(\.bak)?$/, '')
}

export function cacheFolder(): string {
  return path.join(backendStateFolder(), 'encrypted_cache')
}

/** Returns the path of a model's newest changes. Those before the last session are beside it, as `.bak`. */
export function cacheFile(model: string): string {
  const defaultFile = defaultCacheFile(model)
  const belongsToOtherVersion = isOtherFormat(defaultFile) || isOtherFormat(`${defaultFile}.bak`)
  return belongsToOtherVersion ? defaultCacheFile(`${ownFileName(model)}.${formatSignature}`) : defaultFile
}

function defaultCacheFile(model: string): string {
  return path.join(cacheFolder(), `${ownFileName(model)}.cache`)
}

interface CacheDescription {
  readonly session: string
  readonly savedAt: string
  readonly expressions: readonly string[] | null
}

/** Reads who saved a file with changes, and when. Null when it is missing or damaged. */
export function describe(file: string): CacheDescription | null {
  return unlessUnusable(() => {
    const { session, savedAt, expressions } = untilAllowedSync(() => readDescription(file))
    const known = Array.isArray(expressions) ? expressions.map(textOf) : null
    return { session: textOf(session), savedAt: textOf(savedAt), expressions: known }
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
