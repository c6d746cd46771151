import { isRecord, textOf } from '../../../../shared/records.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { apiService } from '../../services/api-service.ts'

/** The model that VTube Studio shows now. */
export interface LiveModel {
  readonly id: string
  readonly name: string
}

const interval = 10_000

/** Follows which model VTube Studio shows, as long as somebody can see the answer. */
export class LiveModelWatch {
  current: LiveModel | null = null
  readonly #onChange: () => void
  readonly #isVisible: () => boolean
  #timer: ReturnType<typeof setTimeout> | undefined
  #isFollowing = false

  constructor(isVisible: () => boolean, onChange: () => void) {
    this.#isVisible = isVisible
    this.#onChange = onChange
  }

  /** Looks now and then again and again. */
  follow(): void {
    this.pause()
    this.#isFollowing = true
    this.#timer = setTimeout(() => this.follow(), interval)
    if (this.#isVisible()) void this.#look()
  }

  /** For as long as commands run that the connection to VTube Studio has to make way for. */
  pause(): void {
    clearTimeout(this.#timer)
  }

  resume(): void {
    if (this.#isFollowing) this.follow()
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

/** VTube Studio knows a plain model by the id in its files, an encrypted one only by its name. */
export function findLiveEntry(
  models: readonly ModelCatalogEntry[],
  live: LiveModel | null,
): ModelCatalogEntry | undefined {
  if (!live) return undefined
  const encrypted = (entry: ModelCatalogEntry) => entry.source_type === 'encrypted' && entry.model_name === live.name
  return models.find(entry => entry.id === live.id) ?? models.find(encrypted)
}
