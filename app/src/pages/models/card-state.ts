import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import type { Entries } from './catalogue-cache.ts'
import { findAgain } from './launch-decisions.ts'
import { findLiveEntry, type LiveModel } from './live-model.ts'

/** How far a model is on its way to the viewers. `asking`: VTube Studio waits for its user to let us in. */
export type CardState = 'idle' | 'launching' | 'asking' | 'live'

/** What cards tell of the stage in VTube Studio. */
export interface Stage {
  readonly live: LiveModel | null
  readonly launch: RunningLaunch | null
}

/** `arrived`: VTube Studio has taken the model, and will soon say so itself. */
export interface RunningLaunch {
  readonly entry: ModelCatalogEntry
  readonly step: 'working' | 'asking' | 'arrived'
}

/** Finds both models once, since a list can have a thousand cards. */
export function cardStates(models: Entries, { live, launch }: Stage): (entry: ModelCatalogEntry) => CardState {
  const shown = findLiveEntry(models, live)
  const coming = launch && findAgain(models, launch.entry.path, launch.entry)
  return entry => {
    if (launch && entry === coming && !(entry === shown && launch.step === 'arrived')) {
      return launch.step === 'asking' ? 'asking' : 'launching'
    }
    return entry === shown ? 'live' : 'idle'
  }
}
