import { Poll } from '../../../../shared/async/poll.ts'
import { isNobodyOnStage } from '../../../../shared/results.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { type ClosedReason, whyVtsIsClosed } from '../../services/late-answer.ts'
import { readStored, writeStored } from '../../services/stored-json.ts'
import { whileSeen } from '../../utils/while-seen.ts'

/** The model that VTube Studio shows now. */
export interface LiveModel {
  readonly id: string
  readonly name: string
}

/**
 * Key of the folder whose VTube Studio has granted the launcher access. Any other VTube Studio would ask the user
 * first.
 */
const knownVtsKey = 'vts_that_knows_the_launcher'

/** True when VTube Studio can be asked for its model without showing the user a permission request. */
export function isKnownToVts(): boolean {
  const known = readStored(knownVtsKey)
  // Earlier versions stored only which models they had launched
  return known === null ? configService.getRecentModels().length > 0 : known === configService.getVtsPath()
}

function storeKnownVts(folder: string | null): void {
  if (folder && readStored(knownVtsKey) !== folder) writeStored(knownVtsKey, folder)
}

const vtsExitMs = 2000
const noModel = { modelID: '', modelName: '' }

/** Polls which model VTube Studio shows while the page is visible. */
export class LiveModelWatch {
  current: LiveModel | null = null
  /** Why VTube Studio doesn't run. Null unless it was closed while it showed a model. */
  closedReason: ClosedReason | null = null
  readonly #onChange: () => void
  readonly #poll = new Poll(10_000, () => this.#askVts())
  #isFollowing = false
  #isPaused = false
  #isPageVisible = false

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  /** Polls only while the page is visible, and at once when the connection to VTube Studio changes. */
  watchWhileVisible(page: HTMLElement): void {
    apiService.onVtsChange(({ isConnected }) => {
      if (isConnected) {
        this.#isFollowing = true
        storeKnownVts(configService.getVtsPath())
      }
      this.#startOrStop()
      this.#poll.lookNow()
      // VTube Studio still runs for a moment after the connection has closed
      if (!isConnected) setTimeout(() => this.#poll.lookNow(), vtsExitMs)
    })
    const setVisible = (isVisible: boolean) => {
      this.#isPageVisible = isVisible
      this.#startOrStop()
    }
    whileSeen(page, { start: () => setVisible(true), stop: () => setVisible(false) }, 'window')
  }

  /** Asks VTube Studio for its model now, and then every 10 s. */
  follow(): void {
    this.#isFollowing = true
    this.#isPaused = false
    this.#poll.stop()
    this.#startOrStop()
  }

  /** Stops polling while a command needs the connection to VTube Studio for itself. */
  pause(): void {
    this.#isPaused = true
    this.#startOrStop()
  }

  resume(): void {
    if (this.#isFollowing) this.follow()
  }

  #startOrStop(): void {
    if (this.#isFollowing && !this.#isPaused && this.#isPageVisible) this.#poll.start()
    else this.#poll.stop()
  }

  async #askVts(): Promise<void> {
    const answer = await apiService.cpGetCurrentModel()
    const hasNoAnswer = !answer.success && !isNobodyOnStage(answer)
    const wasSeen = this.current !== null || this.closedReason !== null
    const closedReason = hasNoAnswer && wasSeen ? await whyVtsIsClosed() : null
    // A busy VTube Studio doesn't answer, but still shows the model
    if (hasNoAnswer && closedReason === null) return
    const { modelID: id, modelName: name } = answer.success ? answer.model : noModel
    if (id === (this.current?.id ?? '') && closedReason === this.closedReason) return
    this.current = id ? { id, name } : null
    this.closedReason = closedReason
    this.#onChange()
  }
}

/**
 * Returns the entry of the model that VTube Studio shows. Undefined when it isn't in the list, or VTube Studio doesn't
 * answer.
 */
export async function findModelOnStage(models: readonly ModelCatalogEntry[]): Promise<ModelCatalogEntry | undefined> {
  const answer = await apiService.cpGetCurrentModel()
  return answer.success ? findLiveEntry(models, { id: answer.model.modelID, name: answer.model.modelName }) : undefined
}

/**
 * Finds the entry of the model that VTube Studio shows, by its id. Encrypted models have no id here, and new ones get
 * theirs when VTube Studio starts, so these are found by name. Copies that still have the id of their original are told
 * apart by name too.
 */
export function findLiveEntry(
  models: readonly ModelCatalogEntry[],
  live: LiveModel | null,
): ModelCatalogEntry | undefined {
  if (!live) return undefined
  const known = models.filter(entry => entry.id === live.id)
  const hasName = (entry: ModelCatalogEntry) => entry.model_name === live.name
  return known.find(hasName) ?? known[0] ?? models.find(entry => entry.id === entry.path && hasName(entry))
}
