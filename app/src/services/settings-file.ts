import { delay } from '../../../shared/async/time-limit.ts'
import type { Change } from '../../../shared/record-changes.ts'
import { errorText, type Result } from '../../../shared/results.ts'

/** `works` follows after the first two. What is `lost` cannot be stored at all. */
export type SavingState = 'disk full' | 'fails' | 'works' | 'lost'

const firstWait = 1000
const laterWaits = 5000

let listener: (state: SavingState) => void = () => {}
let isTryingAgain = false

/** For whoever tells the user. A trouble is told once, however much there is to save, and not when it passes at once. */
export function onSavingState(tell: (state: SavingState) => void): void {
  listener = tell
}

export function tellLostChanges(): void {
  listener('lost')
}

/** What the page has read at its start, all at once. Whoever asks for a record takes it out: the next one is newer. */
export const settingsAtStart = new Map<string, unknown>()

/**
 * Null when there is nothing under the key. The page stands still meanwhile. Throws when the file cannot be read: nobody
 * may take that for nothing, and store over what is there.
 */
export function readStoredRecord(key: string): unknown {
  const record = settingsAtStart.get(key)
  return settingsAtStart.delete(key) ? record : (globalThis.launcher?.readSharedStateSync(key) ?? null)
}

/**
 * Sends changes of stored records to the main process, which has them from then on. True when these and all before them
 * are on disk; if not, they are tried again until they are.
 */
export async function storeChanges(changes: readonly Change[]): Promise<boolean> {
  const { success } = await send(changes)
  if (!success && !isTryingAgain) void tryAgain()
  return success
}

async function tryAgain(): Promise<void> {
  isTryingAgain = true
  await delay(firstWait)
  let answer = await send([])
  if (!answer.success) {
    listener(answer.code === 'ENOSPC' ? 'disk full' : 'fails')
    while (!answer.success) {
      await delay(laterWaits)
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
