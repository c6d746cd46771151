import { Poll } from '../../../../shared/async/poll.ts'
import { isRecord, textOf } from '../../../../shared/records.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { apiService } from '../../services/api-service.ts'
import { whileSeen } from '../../utils/while-seen.ts'

/** The model that VTube Studio shows now. */
export interface LiveModel {
  readonly id: string
  readonly name: string
}

/** Follows which model VTube Studio shows, as long as somebody can see the answer. */
export class LiveModelWatch {
  current: LiveModel | null = null
  readonly #onChange: () => void
  readonly #poll = new Poll(10_000, () => this.#look())
  #isFollowing = false
  #isPaused = false
  #isSeen = false

  constructor(page: HTMLElement, onChange: () => void) {
    this.#onChange = onChange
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
    const answer = await apiService._invokeData('cpGetCurrentModel', [])
    // Without the connection nobody knows; VTube Studio may still show the model
    if (!answer.success && answer.code.startsWith('BRIDGE_')) return
    const shown = answer.success && isRecord(answer.model) ? answer.model : {}
    const next = { id: textOf(shown.modelID), name: textOf(shown.modelName) }
    if (next.id === (this.current?.id ?? '')) return
    this.current = next.id ? next : null
    this.#onChange()
  }
}

/**
 * VTube Studio knows a plain model by the id in its files, an encrypted one only by its name. A new model, and a copy of
 * another one, gets its own id when VTube Studio starts, which may be after the scan.
 */
export function findLiveEntry(
  models: readonly ModelCatalogEntry[],
  live: LiveModel | null,
): ModelCatalogEntry | undefined {
  if (!live) return undefined
  const namesakes = models.filter(entry => entry.model_name === live.name)
  return (
    namesakes.find(entry => entry.id === live.id) ??
    models.find(entry => entry.id === live.id) ??
    namesakes.find(entry => entry.source_type === 'encrypted') ??
    namesakes[0]
  )
}
