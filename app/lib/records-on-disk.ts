import { readFileSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { namesInSync } from '../../platform/file-lookup.ts'
import { isTemporaryName, keepAsSync, replaceFileSync, setAsideSync } from '../../platform/files.ts'
import { withChanges } from '../../shared/record-changes.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import type { Text } from '../../shared/text.ts'
import { ChangeJournal } from './change-journal.ts'
import { Checksum } from './checksum.ts'
import { indentedJson } from './indented-json.ts'
import { log } from './shared.ts'

export interface RecordsOnDisk {
  readonly records: UnknownRecord
  /** Checksum of the file. Null when the file is damaged or missing and its copy is used. */
  readonly state: string | null
  /** Tells the user about a damaged or missing file. */
  readonly notice?: Text
}

/**
 * Reads the records; a new user has none. If the file is damaged or missing, for example because a virus scanner or
 * cloud program moved it, its copy is used. Throws while a file can't be read.
 */
export function readRecords(file: string): RecordsOnDisk {
  removeUnfinished(file)
  const bytes = readWithRetry(file)
  const records = bytes && parsed(bytes)
  if (records) return { records, state: Checksum.of(bytes) }
  const copyBytes = readWithRetry(copyOf(file))
  if (!bytes && !copyBytes) return { records: {}, state: Checksum.of(new Uint8Array()) }

  const copy = copyBytes && readCopy(file, copyBytes)
  if (!bytes && copy) {
    return { records: copy.records, state: null, notice: noticeOfMissing(path.basename(file), copy.date) }
  }
  const damaged = bytes ? file : copyOf(file)
  const notice = noticeOfDamaged(path.basename(damaged), keepDamaged(damaged), copy?.date)
  // Without a copy, keep the damaged file's settings even if some characters can't be decoded
  return { records: copy?.records ?? (bytes && parsed(bytes, { fatal: false })) ?? {}, state: null, notice }
}

/**
 * Keeps the current file as the backup copy, right before it is replaced. Together with the journal of later changes it
 * also backs up the new content, at no cost.
 */
export function keepCopy(file: string): void {
  keepAsSync(file, copyOf(file))
}

/** Writes these records as the backup copy when the file itself lacks them. Returns the copy's checksum. */
export function renewCopy(file: string, records: UnknownRecord): string {
  const content = Buffer.concat([...indentedJson(records)])
  replaceFileSync(copyOf(file), content)
  return Checksum.of(content)
}

/** Path of the copy's journal. The file's journal is moved there when the file has all its changes. */
export function journalOfCopy(file: string): string {
  return journalOf(copyOf(file))
}

export function journalOf(file: string): string {
  return `${file}.changes`
}

function copyOf(file: string): string {
  return `${file}.bak`
}

/** `date` is when the copy or its journal last changed. Null when the copy is damaged too. */
function readCopy(file: string, bytes: Uint8Array): { readonly records: UnknownRecord; readonly date: Date } | null {
  const records = parsed(bytes)
  if (!records) return null
  const changes = new ChangeJournal(journalOfCopy(file)).read(Checksum.of(bytes))
  const newest = changes.length > 0 ? journalOfCopy(file) : copyOf(file)
  return { records: withChanges(records, changes), date: statSync(newest).mtime }
}

/**
 * Parses the settings file. Null when its content is damaged. That includes text saved in a Windows code page ("ANSI"),
 * whose accents and Chinese characters would be lost. A byte order mark is ignored.
 */
function parsed(bytes: Uint8Array, { fatal } = { fatal: true }): UnknownRecord | null {
  try {
    const value: unknown = JSON.parse(new TextDecoder('utf-8', { fatal }).decode(bytes))
    return isRecord(value) ? value : null
  } catch (error) {
    log().error('[SharedState] 读取失败:', errorText(error))
    return null
  }
}

function keepDamaged(file: string): string {
  try {
    const keptName = path.basename(setAsideSync(file) ?? file)
    log().error('[SharedState] 已备份损坏状态文件:', keptName)
    return keptName
  } catch (error) {
    log().error('[SharedState] 备份损坏状态文件失败:', errorText(error))
    return path.basename(file)
  }
}

function noticeOfMissing(name: string, date: Date): Text {
  return {
    zh: `设置文件 ${name} 不见了，可能被杀毒软件或云同步程序移走。已用 ${dateIn('zh-CN', date)} 的副本恢复`,
    en: `Your settings file ${name} was missing and has been restored from its copy of ${dateIn('en-US', date)}. A virus scanner or a cloud program may have moved it`,
    ja: `設定ファイル ${name} が見つからないため、${dateIn('ja-JP', date)} のコピーから復元しました。ウイルス対策ソフトやクラウド同期が移動した可能性があります`,
  }
}

function noticeOfDamaged(name: string, keptName: string, date: Date | undefined): Text {
  return date
    ? {
        zh: `设置文件 ${name} 已损坏，已用 ${dateIn('zh-CN', date)} 的完好副本恢复。损坏的文件保存为 ${keptName}`,
        en: `Your settings file ${name} was damaged and has been restored from its copy of ${dateIn('en-US', date)}. The damaged file is kept as ${keptName}`,
        ja: `設定ファイル ${name} が破損していたため、${dateIn('ja-JP', date)} のコピーから復元しました。破損したファイルは ${keptName} として残してあります`,
      }
    : {
        zh: `设置文件 ${name} 已损坏且没有可用的副本，请检查您的设置和工作流。损坏的文件保存为 ${keptName}`,
        en: `Your settings file ${name} was damaged and there is no copy. Please check your settings and workflows. The damaged file is kept as ${keptName}`,
        ja: `設定ファイル ${name} が破損しており、コピーもありません。設定とワークフローをご確認ください。破損したファイルは ${keptName} として残してあります`,
      }
}

function dateIn(language: string, date: Date): string {
  return date.toLocaleString(language, { dateStyle: 'long', timeStyle: 'short' })
}

/**
 * Reads a file, or returns null when there is none. Tries three times, since another program may lock it for a moment.
 * A file on a damaged part of the disk (`EIO`) counts as damaged.
 */
function readWithRetry(file: string): Uint8Array | null {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return readFileSync(file)
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (code === 'ENOENT') return null
      if (attempt === 3) {
        log().error('[SharedState] 读取失败:', errorText(error))
        if (code === 'EIO') return new Uint8Array()
        throw error
      }
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20)
    }
  }
}

/**
 * Deletes temporary files of a launcher that was killed while it wrote. A failure is only logged, since the next start
 * tries again.
 */
function removeUnfinished(file: string): void {
  const folder = path.dirname(file)
  try {
    for (const name of namesInSync(folder)) {
      if (name.startsWith(path.basename(file)) && isTemporaryName(name)) rmSync(path.join(folder, name))
    }
  } catch (error) {
    log().warn('[SharedState]', errorText(error))
  }
}
