import { Poll } from '../../../../shared/async/poll.ts'
import { isNobodyOnStage } from '../../../../shared/results.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { apiService } from '../../services/api-service.ts'
import { isVtsClosed } from '../../services/late-answer.ts'
import { whileSeen } from '../../utils/while-seen.ts'

/** The model that VTube Studio shows now. */
export interface LiveModel {
  readonly id: string
  readonly name: string
}

const endingMs = 2000
const noModel = { modelID: '', modelName: '' }

/** Follows which model VTube Studio shows, as long as somebody can see the answer. */
export class LiveModelWatch {
  current: LiveModel | null = null
  /** VTube Studio was closed while it showed a model. */
  isClosed = false
  readonly #onChange: () => void
  readonly #poll = new Poll(10_000, () => this.#look())
  #isFollowing = false
  #isPaused = false
  #isSeen = false

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  /** Looks only while this is in sight, and at once when VTube Studio tells that something is new. */
  watchOver(page: HTMLElement): void {
    apiService.onVtsChange(({ isConnected }) => {
      // The launcher has been let in, so looking makes VTube Studio ask nobody any more
      if (isConnected) this.#isFollowing = true
      this.#decide()
      this.#poll.lookNow()
      // Who is being closed still runs for a moment
      if (!isConnected) setTimeout(() => this.#poll.lookNow(), endingMs)
    })
    const see = (isSeen: boolean) => {
      this.#isSeen = isSeen
      this.#decide()
    }
    whileSeen(page, { start: () => see(true), stop: () => see(false) }, 'window')
  }

  /** Looks now and then again and again. */
  follow(): void {
    this.#isFollowing = true
    this.#isPaused = false
    this.#poll.stop()
    this.#decide()
  }

  /** For as long as commands run that the connection to VTube Studio has to make way for. */
  pause(): void {
    this.#isPaused = true
    this.#decide()
  }

  resume(): void {
    if (this.#isFollowing) this.follow()
  }

  #decide(): void {
    if (this.#isFollowing && !this.#isPaused && this.#isSeen) this.#poll.start()
    else this.#poll.stop()
  }

  async #look(): Promise<void> {
    const answer = await apiService.cpGetCurrentModel()
    // A VTube Studio that is busy still shows the model
    const isSilent = !answer.success && !isNobodyOnStage(answer)
    if (isSilent && (this.current === null || !(await isVtsClosed()))) return
    const { modelID: id, modelName: name } = answer.success ? answer.model : noModel
    if (id === (this.current?.id ?? '') && isSilent === this.isClosed) return
    this.current = id ? { id, name } : null
    this.isClosed = isSilent
    this.#onChange()
  }
}

/**
 * VTube Studio knows a model by the id in its files. Encrypted models have none here, nor have new ones, which get theirs
 * when VTube Studio starts: they go by their name, and a copy that still has the id of its original too.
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
