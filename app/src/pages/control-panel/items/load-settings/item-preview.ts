import { SingleFlight } from '../../../../../../shared/async/single-flight.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { ItemMover } from '../item-mover.ts'
import type { ItemStage } from '../item-stage.ts'
import type { ItemLoadSettings } from '../load-settings.ts'

/** `connected`: viewers see every move. */
export type PreviewState = 'none' | 'loading' | 'connected' | 'failed'

/** The item on stage while its settings are changed. It stays there as the user leaves it. */
export class ItemPreview {
  state: PreviewState
  text: string
  readonly #stage: ItemStage
  readonly #fileName: string
  readonly #onChange: () => void
  readonly #loads = new SingleFlight<void>()
  readonly #mover = new ItemMover()
  #instanceId: string

  constructor(stage: ItemStage, fileName: string, onChange: () => void) {
    this.#stage = stage
    this.#fileName = fileName
    this.#onChange = onChange
    this.#instanceId = stage.known.find(fileName)?.instances[0]?.instanceID ?? ''
    this.state = this.#instanceId ? 'connected' : 'none'
    this.text = i18n.t(this.#instanceId ? 'cp.items.previewCurrentConnected' : 'cp.items.previewDisconnected')
  }

  /** Brings the item on stage if it is not there, with the settings of this moment. */
  async connect(settings: ItemLoadSettings): Promise<'there' | 'new'> {
    if (this.#instanceId) return 'there'
    await this.#loads.run(() => this.#load(settings))
    return 'new'
  }

  /** A new one takes the place of the one that is there. */
  async renew(settings: ItemLoadSettings): Promise<void> {
    this.#instanceId = ''
    await this.connect(settings)
  }

  /** Does nothing while there is no item to move. */
  async move(settings: ItemLoadSettings): Promise<void> {
    if (!this.#instanceId) return
    const { positionX, positionY, rotation, order } = settings
    const size = Math.min(1, Math.max(0.01, settings.size))
    const place = { positionX, positionY, size, rotation, ...(order === null ? {} : { order }) }
    const outcome = await this.#mover.move(this.#instanceId, place)
    if (outcome.kind === 'moved') this.#tell('connected', i18n.t('cp.items.previewSyncing'))
    if (outcome.kind === 'failed') {
      this.#tell('failed', i18n.t('cp.items.previewMoveFailed', { error: outcome.reason }))
    }
  }

  async #load(settings: ItemLoadSettings): Promise<void> {
    this.#tell('loading', i18n.t('cp.items.previewLoading'))
    const { useTransform, order, ...values } = settings
    const layer = order === null ? {} : { order }
    const wish = { ...values, ...layer, fileName: this.#fileName, uniqueInstance: true }
    const answer = await apiService.cpLoadItem(wish)
    if (!answer.success) {
      const error = reasonOf(answer) || 'unknown'
      return this.#tell('failed', i18n.t('cp.items.previewLoadFailed', { error }))
    }
    this.#instanceId = answer.instanceID
    this.#stage.noteLoaded(wish, answer)
    this.#tell('connected', i18n.t('cp.items.previewConnected'))
  }

  #tell(state: PreviewState, text: string): void {
    this.state = state
    this.text = text
    this.#onChange()
  }
}
