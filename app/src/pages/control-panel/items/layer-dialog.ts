/*
 * Lets the user choose an item's layer with a slider while the item on stage follows. An item
 * without a listed instance is loaded for the preview while the dialog is already open, and each
 * slider step moves it. After the dialog closes, the layer is stored, the pending load is awaited,
 * and then the item is either moved once more or the preview is undone.
 */
import { html, type TemplateResult } from 'lit-html'
import { type Modal, showModal } from '../../../components/modal.ts'
import { slider } from '../../../components/slider.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { retryUntilAnswered } from '../../../services/late-answer.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { ItemController } from './item-controller.ts'
import { ItemMover, type MoveOutcome } from './item-mover.ts'
import { layerName } from './layers.ts'
import { getLayer, getLoadSettings, itemLoad, setLayer } from './load-settings.ts'

/**
 * Opens the dialog for an item's layer, in front of the model or behind it, with a live preview. The chosen layer is
 * kept even if the user cancels.
 */
export async function openLayerDialog(items: ItemController, fileName: string): Promise<void> {
  if (!items.known.find(fileName)) return
  const preview = new LayerPreview(items, fileName)
  // Not awaited yet, so the dialog opens without waiting for the item to load.
  const shown = preview.connect()
  const answer = await showModal<'save'>({ layer: 'cp-dialog-overlay', content: modal => view(preview, modal) })
  // Saving without touching the slider stores the layer too, which is 0 if none was chosen before.
  if (preview.isChosen || answer === 'save') setLayer(fileName, preview.order)
  items.redraw()
  // Without this wait, a quick cancel would reach `undo()` before the load has set `#previewId`,
  // and the item would stay on stage.
  await shown
  if (answer !== 'save') return preview.undo()
  // Steps of the slider ignore their outcome. This last move is the one whose failure the user is
  // told of.
  const outcome = await preview.move()
  if (outcome?.kind === 'failed') showWarning(i18n.t('cp.items.layerFailed', { reason: outcome.reason }))
}

/**
 * The item in the dialog. If it wasn't loaded, it is only loaded as a preview, and removed again unless the user saves.
 */
class LayerPreview {
  order: number
  isChosen = false
  readonly #items: ItemController
  readonly #fileName: string
  readonly #mover = new ItemMover()
  /**
   * Set if this dialog brought the item on stage. Otherwise `undo()` has nothing to remove.
   */
  #previewId = ''

  constructor(items: ItemController, fileName: string) {
    this.#items = items
    this.#fileName = fileName
    this.order = getLayer(fileName) ?? 0
  }

  /**
   * Looked up at each use, since a move can give the instance another id. With several instances,
   * the first one is previewed.
   */
  get #instanceId(): string {
    return this.#items.known.find(this.#fileName)?.instances[0]?.instanceID ?? ''
  }

  async connect(): Promise<void> {
    if (this.#instanceId) return
    const request = { ...itemLoad(this.#fileName), order: this.order }
    const answer = await apiService.cpLoadItem(request)
    if (!answer.success) return
    // If the item has replaced another instance, it was on stage before, and must stay there
    if (!answer.unloadedCount) this.#previewId = answer.instanceID
    // Must come before the move, which finds the instance through `known`.
    this.#items.noteLoaded(request, answer)
    // Catches up with a slider that was used during the load, when `move()` found no instance. If
    // the request had layer 0 and the slider is at 5 by now, the item moves to 5.
    if (this.order !== request.order) await this.move()
  }

  /** Moves the item to the chosen layer. Null if the item isn't loaded. */
  async move(): Promise<MoveOutcome | null> {
    const instanceId = this.#instanceId
    if (!instanceId) return null
    // The stored place is sent along just if the item uses one. Otherwise the move is about the
    // layer alone.
    const { useTransform, positionX, positionY, size, rotation } = getLoadSettings(this.#fileName)
    const move = useTransform ? { positionX, positionY, size, rotation } : {}
    const { order } = this
    const outcome = await this.#mover.move(instanceId, { ...move, fileName: this.#fileName, order })
    // Notes the new id right away, or the next move would ask for an instance that is gone.
    if (outcome.kind === 'moved') this.#items.known.update(instanceId, { instanceID: outcome.instanceID, order })
    return outcome
  }

  async undo(): Promise<void> {
    const instanceId = this.#previewId
    if (!instanceId) return
    // The item leaves the known list after a successful answer. If the removal fails, it stays
    // listed, as it may still be on stage.
    const answer = await retryUntilAnswered(() => apiService.cpUnloadItem({ instanceId, fileName: this.#fileName }))
    if (answer.success) this.#items.known.remove(this.#fileName, [instanceId])
    else showWarning([i18n.t('cp.itemUnloadFailed'), reasonOf(answer)].filter(Boolean).join(': '))
    this.#items.watch.plan()
  }
}

function view(preview: LayerPreview, modal: Modal<'save'>): TemplateResult {
  // Runs at each step of the slider. Setting `isChosen` is what keeps the layer after a cancel,
  // and the move isn't awaited, so the slider doesn't have to wait for it.
  const choose = (order: number) => {
    preview.order = order
    preview.isChosen = true
    modal.redraw()
    void preview.move()
  }
  return html`
    <div class="cp-dialog" tabindex="-1">
      <div class="cp-dialog-title">${i18n.t('cp.items.layerDialogTitle')}</div>
      <label class="field">
        <span class="cp-layer-legend">
          <span>${i18n.t('cp.items.layerBackShort')}</span><span>${i18n.t('cp.items.layerModel')}</span><span>${i18n.t('cp.items.layerFrontShort')}</span>
        </span>
        ${slider({
          id: 'cp-item-layer',
          min: -20,
          max: 20,
          value: preview.order,
          text: layerName(preview.order),
          fromMiddle: true,
          onInput: choose,
        })}
        <output>${i18n.t('cp.items.layerCurrent', { value: layerName(preview.order) })}</output>
      </label>
      <div class="cp-dialog-buttons">
        <button class="cp-dialog-btn cancel" type="button" @click=${() => modal.close()}>${i18n.t('common.cancel')}</button>
        <button class="cp-dialog-btn primary" type="button" @click=${() => modal.close('save')}>${i18n.t('common.save')}</button>
      </div>
    </div>
  `
}
