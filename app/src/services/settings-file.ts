import { delay } from '../../../shared/async/time-limit.ts'
import type { Change } from '../../../shared/record-changes.ts'
import type { RecordInPortions } from '../../../shared/record-portions.ts'
import { errorText, type Result } from '../../../shared/results.ts'

/** `works` follows `disk full` or `fails` when saving works again. `lost`: the changes can't be stored at all. */
export type SavingState = 'disk full' | 'fails' | 'works' | 'lost'

const firstRetryMs = 1000
const retryMs = 5000

let listener: (state: SavingState) => void = () => {}
let isTryingAgain = false

/**
 * Sets the listener for saving problems. It is called once for each problem, and not at all if the second attempt
 * succeeds.
 */
export function onSavingState(newListener: (state: SavingState) => void): void {
  listener = newListener
}

export function reportLostChanges(): void {
  listener('lost')
}

/**
 * Records that the page has read at its start, by key. `readStoredRecord` removes the one that it returns, since that
 * may change afterwards.
 */
export const settingsAtStart = new Map<string, unknown>()

/** Records that arrived in several portions, by key. */
export const longRecordsAtStart = new Map<string, RecordInPortions>()

/**
 * Returns null when there is no record with this key. Blocks the page meanwhile. Throws when the file can't be read, so
 * that no caller takes that for a missing record and overwrites it.
 */
export function readStoredRecord(key: string): unknown {
  const record = settingsAtStart.get(key)
  return settingsAtStart.delete(key) ? record : (globalThis.launcher?.readSharedStateSync(key) ?? null)
}

/**
 * Like `readStoredRecord`, for callers that change `content` in place. They find their changes by comparing it with
 * `original`.
 */
export function readRecordToChange(key: string): Omit<RecordInPortions, 'add'> {
  const long = longRecordsAtStart.get(key)
  if (long) {
    longRecordsAtStart.delete(key)
    return long
  }
  const content = readStoredRecord(key)
  const text = JSON.stringify(content)
  return { content, original: JSON.parse(text), length: text.length }
}

/**
 * Sends changes of stored records to the main process, which keeps them from then on. True when these and all earlier
 * changes are on disk; otherwise saving is retried until they are.
 */
export async function storeChanges(changes: readonly Change[]): Promise<boolean> {
  const { success } = await send(changes)
  if (!success && !isTryingAgain) void retryUntilSaved()
  return success
}

async function retryUntilSaved(): Promise<void> {
  isTryingAgain = true
  await delay(firstRetryMs)
  let answer = await send([])
  if (!answer.success) {
    listener(answer.code === 'ENOSPC' ? 'disk full' : 'fails')
    while (!answer.success) {
      await delay(retryMs)
      answer = await send([])
    }
    listener('works')
  }
  isTryingAgain = false
}

async function send(changes: readonly Change[]): Promise<Result> {
  try {
    return await launcher.changeSharedState(changes)
  } catch (error) {
    return { success: false, error: errorText(error) }
  }
}
