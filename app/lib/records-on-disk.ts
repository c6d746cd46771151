import { existsSync, linkSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { isTemporaryName, replaceFileSync, setAsideSync } from '../../platform/files.ts'
import { withChanges } from '../../shared/record-changes.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import type { Text } from '../../shared/text.ts'
import { ChangeJournal } from './change-journal.ts'
import { Checksum } from './checksum.ts'
import { indentedJson } from './indented-json.ts'

export interface RecordsOnDisk {
  readonly records: UnknownRecord
  /** Tells this content of the file from every other one. Null when the file is damaged. */
  readonly state: string | null
  /** What the user should know. */
  readonly notice?: Text
}

/** Empty when there is no file. The copy helps where it is damaged. Throws while the file cannot be read. */
export function readRecords(file: string): RecordsOnDisk {
  removeUnfinished(file)
  const bytes = readPatiently(file)
  const state = Checksum.of(bytes ?? new Uint8Array())
  const records = bytes ? parsed(bytes) : {}
  if (records) return { records, state }
  const copy = readCopy(file)
  const notice = noticeOf(path.basename(file), keepDamaged(file), copy !== null)
  return { records: copy ?? {}, state: null, notice }
}

/**
 * Keeps the file as it is, right before new content takes its place. Together with the journal of what came after it is a
 * copy of the new content, too, and costs nothing.
 */
export function keepCopy(file: string): void {
  if (!existsSync(file)) return
  rmSync(copyOf(file), { force: true })
  linkSync(file, copyOf(file))
}

/** For records that the damaged file does not have. Gives the copy's state. */
export function renewCopy(file: string, records: UnknownRecord): string {
  const content = Buffer.concat([...indentedJson(records)])
  replaceFileSync(copyOf(file), content)
  return Checksum.of(content)
}

/** The place for that journal, as soon as the file has everything that stands in it. */
export function journalOfCopy(file: string): string {
  return journalOf(copyOf(file))
}

export function journalOf(file: string): string {
  return `${file}.changes`
}

function copyOf(file: string): string {
  return `${file}.bak`
}

function readCopy(file: string): UnknownRecord | null {
  const bytes = readPatiently(copyOf(file))
  const records = bytes && parsed(bytes)
  return records && withChanges(records, new ChangeJournal(journalOfCopy(file)).read(Checksum.of(bytes)))
}

/** Null when it is damaged. The mark that text editors of Windows put before a text is passed over. */
function parsed(bytes: Uint8Array): UnknownRecord | null {
  try {
    const value: unknown = JSON.parse(new TextDecoder().decode(bytes))
    return isRecord(value) ? value : null
  } catch (error) {
    console.error('[SharedState] 读取失败:', errorText(error))
    return null
  }
}

function keepDamaged(file: string): string {
  try {
    const aside = path.basename(setAsideSync(file) ?? file)
    console.error('[SharedState] 已备份损坏状态文件:', aside)
    return aside
  } catch (error) {
    console.error('[SharedState] 备份损坏状态文件失败:', errorText(error))
    return path.basename(file)
  }
}

function noticeOf(name: string, aside: string, isRestored: boolean): Text {
  return isRestored
    ? {
        zh: `设置文件 ${name} 已损坏，已用完好的副本恢复。损坏的文件保存为 ${aside}`,
        en: `Your settings file ${name} was damaged and has been restored from its copy. The damaged file is kept as ${aside}`,
        ja: `設定ファイル ${name} が破損していたため、コピーから復元しました。破損したファイルは ${aside} として残してあります`,
      }
    : {
        zh: `设置文件 ${name} 已损坏且没有可用的副本，请检查您的设置和工作流。损坏的文件保存为 ${aside}`,
        en: `Your settings file ${name} was damaged and there is no copy. Please check your settings and workflows. The damaged file is kept as ${aside}`,
        ja: `設定ファイル ${name} が破損しており、コピーもありません。設定とワークフローをご確認ください。破損したファイルは ${aside} として残してあります`,
      }
}

/**
 * Null when there is no file. Another program may hold it for a moment, so one more look before giving up. One that lies on
 * a bad place of the disk is never read again, and counts as damaged.
 */
function readPatiently(file: string): Uint8Array | null {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return readFileSync(file)
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (code === 'ENOENT') return null
      if (attempt === 3) {
        console.error('[SharedState] 读取失败:', errorText(error))
        if (code === 'EIO') return new Uint8Array()
        throw error
      }
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20)
    }
  }
}

/** Whoever was writing them has been killed. */
function removeUnfinished(file: string): void {
  const folder = path.dirname(file)
  for (const name of namesIn(folder)) {
    if (name.startsWith(path.basename(file)) && isTemporaryName(name)) rmSync(path.join(folder, name), { force: true })
  }
}

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}
