import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import type { Entries } from './catalog-cache.ts'
import { findModelAgain } from './launch-decisions.ts'
import { findLiveEntry, type LiveModel } from './live-model.ts'

/** How far the launch of a model has come. `asking`: VTube Studio asks the user to allow the plugin. */
export type CardState = 'idle' | 'launching' | 'asking' | 'live'

/** The model that VTube Studio shows, and the one that is being launched. */
export interface Stage {
  readonly live: LiveModel | null
  readonly launch: RunningLaunch | null
}

/** `arrived`: VTube Studio has loaded the model, but the next poll has not reported it yet. */
export interface RunningLaunch {
  readonly entry: ModelCatalogEntry
  readonly step: 'working' | 'asking' | 'arrived'
}

/**
 * Returns a function that gives the state of a card. It looks for both models only once, since a list can have a
 * thousand cards.
 */
export function cardStates(models: Entries, { live, launch }: Stage): (entry: ModelCatalogEntry) => CardState {
  const shown = findLiveEntry(models, live)
  const launched = launch && findModelAgain(models, launch.entry.path, launch.entry)
  return entry => {
    if (launch && entry === launched && !(entry === shown && launch.step === 'arrived')) {
      return launch.step === 'asking' ? 'asking' : 'launching'
    }
    return entry === shown ? 'live' : 'idle'
  }
}
