import { recordOf } from '../../../shared/records.ts'
import { readStored, removeStored, writeStored } from '../services/stored-json.ts'

/** Where a show was stopped. */
export interface StoppedShow {
  readonly script: string
  readonly playheadMs: number
  /** Milliseconds since 1970. */
  readonly at: number
}

const storageKey = 'stage_stopped_show'

/** Stored in the settings, because VTube Studio still shows the scene when the launcher starts again. */
export function readStoppedShow(): StoppedShow | null {
  const { script, playheadMs, at } = recordOf(readStored(storageKey))
  const isValid = typeof script === 'string' && typeof playheadMs === 'number' && typeof at === 'number'
  return isValid ? { script, playheadMs, at } : null
}

export function storeStoppedShow(stopped: StoppedShow | null): void {
  if (stopped) writeStored(storageKey, stopped)
  else removeStored(storageKey)
}
