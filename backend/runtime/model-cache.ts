import { existsSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { copyFile, mkdir, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { isTemporaryName, ownFileName, replaceFile } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { textOf } from '../../shared/records.ts'
import type { Text } from '../../shared/text.ts'
import {
  DamagedFile,
  formMark,
  isOfOtherForm,
  readDescription,
  readEntries,
  type SealedEntry,
  seal,
} from '../models/sealed-file.ts'
import { tellUser } from '../notices.ts'

/**
 * What users changed in their encrypted models: files that differ from the model file, sealed in `<name>.cache`, and the
 * state before the last session in `<name>.cache.bak`. Each is whole in itself, so there is always one that can be used.
 * Where another version of the launcher has files of its own form, they stay, and ours get a name beside them.
 */

/** What remains to start from when newer changes are lost. */
export interface FallbackCache {
  readonly state: 'verified' | 'partial' | 'absent' | 'invalid'
  readonly oldestSavedAt?: string
  readonly newestSavedAt?: string
}

/** Keeps the changes of a session. Later ones of the same session replace them, those of the session before stay. */
export async function saveChanges(model: string, session: string, changes: readonly SealedEntry[]): Promise<void> {
  const file = cacheFile(model)
  if (existsSync(file) && describe(file)?.session !== session) {
    // a damaged state must not take the place of a whole one
    if (readWhole(file)) await replaceFile(`${file}.bak`, readFileSync(file))
    else setAside(file)
  }
  await replaceFile(file, seal({ model, session, savedAt: new Date().toISOString() }, changes))
}

/**
 * The newest changes that can be read; none for a model that was never changed. A damaged state is set aside, and the
 * user is told from when the one is that takes its place.
 */
export function loadChanges(model: string): SealedEntry[] {
  const file = cacheFile(model)
  const newest = readWhole(file)
  if (newest) return newest
  const before = readWhole(`${file}.bak`)
  if (existsSync(file)) {
    const aside = setAside(file)
    tellUser(newestChangesLost(model, before && describe(`${file}.bak`)?.savedAt, aside))
  } else if (!before && file !== usualCacheFile(model)) {
    tellUser(changesOfOtherVersion(model))
  }
  return before ?? []
}

function setAside(file: string): string {
  const aside = `${file}.corrupt.bak`
  rmSync(aside, { recursive: true, force: true })
  renameSync(file, aside)
  return aside
}

function newestChangesLost(model: string, savedAt: string | null | undefined, aside: string): Text {
  const time = savedAt?.slice(0, 16).replace('T', ' ')
  const [zh, en, ja] = time
    ? [`已改用 ${time} (UTC) 保存的修改`, `Those of ${time} (UTC) are used`, `${time} (UTC) の変更を使用します`]
    : ['模型恢复为原始状态', 'The model starts as it was delivered', 'モデルは元の状態から始まります']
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

export function fallbackOf(models: readonly string[]): FallbackCache {
  const kept = models.map(cacheFile).filter(file => existsSync(file) || existsSync(`${file}.bak`))
  if (kept.length === 0) return { state: 'absent' }
  const usable = kept.flatMap(file => [file, `${file}.bak`].find(candidate => readWhole(candidate)) ?? [])
  const times = usable.map(file => describe(file)?.savedAt ?? '').sort()
  const state = usable.length === kept.length ? 'verified' : usable.length > 0 ? 'partial' : 'invalid'
  return times.length > 0 ? { state, oldestSavedAt: times[0], newestSavedAt: times.at(-1) } : { state }
}

/** Puts the state before the last session in place of the newest; false when there is none that can be read. */
export async function restoreBefore(model: string): Promise<boolean> {
  const file = cacheFile(model)
  if (!readWhole(`${file}.bak`)) return false
  const [newest, before] = [existsSync(file) ? readFileSync(file) : null, readFileSync(`${file}.bak`)]
  await replaceFile(file, before)
  if (newest) await replaceFile(`${file}.bak`, newest)
  else await rm(`${file}.bak`)
  return true
}

/** The model starts from its model file again. */
export async function forgetChanges(model: string): Promise<void> {
  await rm(`${cacheFile(model)}.bak`, { force: true })
  await rm(cacheFile(model), { force: true })
}

/** Removes what a process left behind that was ended while it saved. Nobody may be saving meanwhile. */
export async function removeUnfinished(): Promise<void> {
  const names = await readdir(cacheFolder()).catch(() => [])
  for (const name of names.filter(isTemporaryName)) await rm(path.join(cacheFolder(), name), { force: true })
}

/** All models with changes of their own, by the names of their files. */
export async function changedModels(): Promise<string[]> {
  const names = await readdir(cacheFolder()).catch(() => [])
  const ours = names.filter(name => isCacheFile.test(name) && !isOfOtherForm(path.join(cacheFolder(), name)))
  return [...new Set(ours.map(modelIn))]
}
const isCacheFile = /.\.cache(\.bak)?$/

export function hasChanges(model: string): boolean {
  const file = cacheFile(model)
  return existsSync(file) || existsSync(`${file}.bak`)
}

/** Copies the cache files of these models, as sealed as they are; null when there are none. */
export async function backUpChanges(reason: string, models: readonly string[]): Promise<string | null> {
  const files = models.map(cacheFile).flatMap(file => [file, `${file}.bak`].filter(existsSync))
  if (files.length === 0) return null
  const backup = path.join(backupsFolder(), `${reason}-${nextTime(await ownBackups())}`)
  const target = path.join(backup, 'encrypted_cache')
  await mkdir(target, { recursive: true })
  for (const file of files) await copyFile(file, path.join(target, path.basename(file)))
  await untilOnDisk(target)
  return backup
}

/** The names tell which backup is the last one, also when the clock was wrong for a while. */
function nextTime(backups: readonly string[]): string {
  const last = (backups.at(-1) ?? '').slice(-24).replace(/T(\d\d)-(\d\d)-/, 'T$1:$2:')
  return new Date(Math.max(Date.now(), Date.parse(last) + 1 || 0)).toISOString().replaceAll(':', '-')
}

/** Of resets and restores, oldest first. Those of updates have other names. */
async function ownBackups(): Promise<readonly string[]> {
  const names = await readdir(backupsFolder()).catch(() => [])
  const timeIn = (name: string) => name.slice(-24)
  return names
    .filter(name => /T[\d-]+\.\d{3}Z$/.test(name))
    .sort((one, other) => (timeIn(one) < timeIn(other) ? -1 : 1))
}

/** Gives back what the last reset took, of one model or all, except to those changed since. Gives their number. */
export async function undoReset(): Promise<number> {
  const last = (await ownBackups()).findLast(name => name.startsWith('reset'))
  const folder = path.join(backupsFolder(), last ?? '', 'encrypted_cache')
  const changed = await changedModels()
  const taken = (last ? await readdir(folder) : []).filter(name => !changed.includes(modelIn(name)))
  for (const name of taken) await replaceFile(path.join(cacheFolder(), name), readFileSync(path.join(folder, name)))
  return new Set(taken.map(modelIn)).size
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
  const usual = usualCacheFile(model)
  const isTaken = isOfOtherForm(usual) || isOfOtherForm(`${usual}.bak`)
  return isTaken ? usualCacheFile(`${ownFileName(model)}.${formMark}`) : usual
}

function usualCacheFile(model: string): string {
  return path.join(cacheFolder(), `${ownFileName(model)}.cache`)
}

function describe(file: string): { readonly session: string; readonly savedAt: string } | null {
  try {
    const { session, savedAt } = readDescription(file)
    return { session: textOf(session), savedAt: textOf(savedAt) }
  } catch {
    return null
  }
}

function readWhole(file: string): SealedEntry[] | null {
  try {
    return [...readEntries(file)]
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    if (error instanceof DamagedFile || code === 'ENOENT' || code === 'EISDIR') return null
    throw error
  }
}
