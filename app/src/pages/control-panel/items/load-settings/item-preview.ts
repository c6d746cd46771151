/*
 * Keeps one instance of an item in step with settings that are being edited. Connecting loads the
 * item if no instance is known, and later moves go to that instance through the mover. The
 * instance id decides which of the two happens: while it is empty, moves are dropped and a load is
 * possible. Results reach the owner as a state and a text, followed by the change callback.
 */
import { SingleFlight } from '../../../../../../shared/async/single-flight.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import type { ItemController } from '../item-controller.ts'
import { ItemMover } from '../item-mover.ts'
import type { ItemLoadSettings } from '../load-settings.ts'

/** `connected`: the item is loaded and follows the settings. */
export type PreviewState = 'none' | 'loading' | 'connected' | 'failed'

/** Loads an item as a preview while its settings are edited. The item stays loaded afterwards. */
export class ItemPreview {
  state: PreviewState
  text: string
  readonly #items: ItemController
  readonly #fileName: string
  readonly #onChange: () => void
  /**
   * Overlapping calls of `connect` join the load that is under way. Their own settings aren't
   * sent, so a caller has to move the item afterwards.
   */
  readonly #loads = new SingleFlight<void>()
  readonly #mover = new ItemMover()
  #instanceId: string

  constructor(items: ItemController, fileName: string, onChange: () => void) {
    this.#items = items
    this.#fileName = fileName
    this.#onChange = onChange
    // An instance that is already on stage is adopted as the preview. With several, it is the
    // first.
    this.#instanceId = items.known.find(fileName)?.instances[0]?.instanceID ?? ''
    this.state = this.#instanceId ? 'connected' : 'none'
    this.text = i18n.t(this.#instanceId ? 'cp.items.previewCurrentConnected' : 'cp.items.previewDisconnected')
  }

  /** Loads the item with the given settings, unless it is loaded already. */
  async connect(settings: ItemLoadSettings): Promise<'there' | 'new'> {
    if (this.#instanceId) return 'there'
    await this.#loads.run(() => this.#load(settings))
    return 'new'
  }

  /** Loads the item again with the given settings, and replaces the loaded instance. */
  async renew(settings: ItemLoadSettings): Promise<void> {
    // An empty id gets `connect` past its early return. Until the new instance is there, `move`
    // does nothing.
    this.#instanceId = ''
    await this.connect(settings)
  }

  /** Moves the loaded item. Does nothing if it isn't loaded. */
  async move(settings: ItemLoadSettings): Promise<void> {
    if (!this.#instanceId) return
    const { positionX, positionY, rotation, order } = settings
    // A size of 5 is sent as 1, and a size of 0 as 0.01. The settings themselves stay as they are.
    const size = Math.min(1, Math.max(0.01, settings.size))
    const position = { positionX, positionY, size, rotation, ...(order === null ? {} : { order }) }
    const outcome = await this.#mover.move(this.#instanceId, position)
    if (outcome.kind === 'moved') this.#setState('connected', i18n.t('cp.items.previewSyncing'))
    if (outcome.kind === 'failed') {
      this.#setState('failed', i18n.t('cp.items.previewMoveFailed', { error: outcome.reason }))
    }
  }

  async #load(settings: ItemLoadSettings): Promise<void> {
    this.#setState('loading', i18n.t('cp.items.previewLoading'))
    const { useTransform, order, ...values } = settings
    const layer = order === null ? {} : { order }
    // `uniqueInstance` comes after the spread values, so it is true here whatever the form says.
    const request = { ...values, ...layer, fileName: this.#fileName, uniqueInstance: true }
    const answer = await apiService.cpLoadItem(request)
    if (!answer.success) {
      const error = reasonOf(answer) || 'unknown'
      return this.#setState('failed', i18n.t('cp.items.previewLoadFailed', { error }))
    }
    this.#instanceId = answer.instanceID
    this.#items.noteLoaded(request, answer)
    this.#setState('connected', i18n.t('cp.items.previewConnected'))
  }

  #setState(state: PreviewState, text: string): void {
    // Both fields are set before the callback, because a redraw reads them.
    this.state = state
    this.text = text
    this.#onChange()
  }
}
