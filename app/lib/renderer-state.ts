import path from 'node:path'
import { userDataFolder } from '../../platform/folders.ts'
import type { Change } from '../../shared/record-changes.ts'
import { recordOf, type UnknownRecord } from '../../shared/records.ts'
import type { Result } from '../../shared/results.ts'
import { panelStateKey, settingsKey } from '../../shared/stored-keys.ts'
import type { Warnings } from '../../shared/text.ts'
import { RecordFile } from './record-file.ts'

export const SHARED_RENDERER_STATE_FILE = 'shared-renderer-state.json'

/** The page's records outside the page, one member per storage key. The installer reads this file too. */
const file = new RecordFile(path.join(userDataFolder(), SHARED_RENDERER_STATE_FILE))

/** Null when there is no such record. Throws while the file cannot be read. */
export function readSharedRendererStateKey(key: string): unknown {
  return Object.hasOwn(file.records, key) ? file.records[key] : null
}

/** The user's settings, as the page has stored them. Throws while the file cannot be read. */
export function readSettings(): UnknownRecord {
  return recordOf(readSharedRendererStateKey(settingsKey))
}

/**
 * What the page needs at once: everything but the panel's record, which can have hundred megabytes, and what was set aside.
 * Throws while the file cannot be read.
 */
export function readShortRecords(): UnknownRecord {
  const isShort = (key: string) => key !== panelStateKey && !key.endsWith('.bak')
  return Object.fromEntries(Object.entries(file.records).filter(([key]) => isShort(key)))
}

/** With what the user should know of the file that this start has found. */
export function resultOfReading(): Result & Warnings {
  const { notice } = file
  return { success: true, ...(notice && { warning: notice.zh, warning_en: notice.en, warning_ja: notice.ja }) }
}

/** True when the record is on disk. */
export function writeSharedRendererStateKey(key: string, value: unknown): boolean {
  return key !== '' && file.replace(key, value)
}

/** The first name in each path is the storage key. */
export function changeSharedRendererState(changes: readonly Change[]): Promise<Result> {
  return file.change(changes)
}

/** Before the program ends: whoever reads the file then must find everything in it. */
export function settleSharedRendererState(): Promise<void> {
  return file.settle()
}

/** True when what was changed last would go with this process. */
export function hasUnsavedChanges(): boolean {
  return file.hasUnsavedChanges
}
