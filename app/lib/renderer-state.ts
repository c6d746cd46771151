import path from 'node:path'
import { userDataFolder } from '../../platform/folders.ts'
import type { Change } from '../../shared/record-changes.ts'
import { portionsOf, type RecordPortion } from '../../shared/record-portions.ts'
import { recordOf, type UnknownRecord } from '../../shared/records.ts'
import type { Result } from '../../shared/results.ts'
import { panelStateKey, settingsKey } from '../../shared/stored-keys.ts'
import { textMembers, type Warnings } from '../../shared/text.ts'
import type { RecordsAtStart } from '../bridge/system.ts'
import { RecordFile } from './record-file.ts'

export const SHARED_RENDERER_STATE_FILE = 'shared-renderer-state.json'

/** The page's records, one member per storage key. The installer reads this file too. */
const file = new RecordFile(path.join(userDataFolder(), SHARED_RENDERER_STATE_FILE))

/** Returns a stored record, or null when there is none with this key. Throws while the settings file can't be read. */
export function readSharedRendererStateKey(key: string): unknown {
  return Object.hasOwn(file.records, key) ? file.records[key] : null
}

/** The user's settings, as the page has stored them. Throws while the file cannot be read. */
export function readSettings(): UnknownRecord {
  return recordOf(readSharedRendererStateKey(settingsKey))
}

/**
 * Returns the records that the page needs at its start; backup copies are left out. The control panel's record can have
 * hundreds of megabytes, and the page blocks until the answer is there, so a long one follows in portions. Throws while
 * the file can't be read.
 */
export function readRecordsForPage(): RecordsAtStart {
  const isShort = (key: string) => key !== panelStateKey && !key.endsWith('.bak')
  const records = Object.fromEntries(Object.entries(file.records).filter(([key]) => isShort(key)))
  const portions = portionsOf(readSharedRendererStateKey(panelStateKey), maxPortionLength)
  const first = portions.next().value ?? emptyPortion
  panelPortions = first.isLast ? portions : startingWith(first, portions)
  return { records, panel: first.isLast ? first : { changes: '[]', isLast: false } }
}

export function readNextPanelPortion(): RecordPortion {
  return panelPortions.next().value ?? emptyPortion
}

const maxPortionLength = 4_000_000
const emptyPortion: RecordPortion = { changes: '[]', isLast: true }
let panelPortions: Iterator<RecordPortion, void> = [].values()

function* startingWith(first: RecordPortion, others: Iterable<RecordPortion>): Generator<RecordPortion, void> {
  yield first
  yield* others
}

/** Returns a warning for the user if the settings file was damaged or missing at this start. */
export function resultOfReading(): Result & Warnings {
  const { notice } = file
  return { success: true, ...(notice && textMembers('warning', notice)) }
}

/** Replaces a stored record. True when it is on disk. */
export function writeSharedRendererStateKey(key: string, value: unknown): boolean {
  return key !== '' && file.replace(key, value)
}

/** The first name in each change's `path` is the storage key. */
export function changeSharedRendererState(changes: readonly Change[]): Promise<Result> {
  return file.change(changes)
}

/** Writes all changes to the file. Call it before the program ends, since the installer reads the file. */
export function settleSharedRendererState(): Promise<void> {
  return file.settle()
}

/** True when the last changes would be lost if this process ended. */
export function hasUnsavedChanges(): boolean {
  return file.hasUnsavedChanges
}
