import { html, type TemplateResult } from 'lit-html'
import { type Modal, showModal } from '../../../components/modal.ts'
import { slider } from '../../../components/slider.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { showWarning } from '../../../utils/toast.ts'
import { ItemMover, type MoveOutcome } from './item-mover.ts'
import type { ItemStage } from './item-stage.ts'
import { layerName } from './layers.ts'
import { getLayer, getLoadSettings, itemLoad, setLayer } from './load-settings.ts'

/** Lets the user move an item behind or in front of the model, and see it. A layer that he has chosen is kept however he leaves. */
export async function openLayerDialog(stage: ItemStage, fileName: string): Promise<void> {
  if (!stage.known.find(fileName)) return
  const subject = new LayerSubject(stage, fileName)
  const shown = subject.connect()
  const answer = await showModal<'save'>({ layer: 'cp-dialog-overlay', content: modal => view(subject, modal) })
  if (subject.isChosen || answer === 'save') setLayer(fileName, subject.order)
  stage.redraw()
  await shown
  if (answer !== 'save') return subject.takeBack()
  const outcome = await subject.place()
  if (outcome?.kind === 'failed') showWarning(i18n.t('cp.items.layerFailed', { reason: outcome.reason }))
}

/** The item whose layer is chosen. One that was not on stage is there only while he chooses, unless he saves. */
class LayerSubject {
  order: number
  isChosen = false
  readonly #stage: ItemStage
  readonly #fileName: string
  readonly #mover = new ItemMover()
  #previewId = ''

  constructor(stage: ItemStage, fileName: string) {
    this.#stage = stage
    this.#fileName = fileName
    this.order = getLayer(fileName) ?? 0
  }

  get #instanceId(): string {
    return this.#stage.known.find(this.#fileName)?.instances[0]?.instanceID ?? ''
  }

  async connect(): Promise<void> {
    if (this.#instanceId) return
    const wish = { ...itemLoad(this.#fileName), order: this.order }
    const answer = await apiService.cpLoadItem(wish)
    if (!answer.success) return
    this.#previewId = answer.instanceID
    this.#stage.noteLoaded(wish, answer)
    if (this.order !== wish.order) await this.place()
  }

  /** Null when it is not on stage. */
  async place(): Promise<MoveOutcome | null> {
    const instanceId = this.#instanceId
    if (!instanceId) return null
    const { useTransform, positionX, positionY, size, rotation } = getLoadSettings(this.#fileName)
    const place = useTransform ? { positionX, positionY, size, rotation } : {}
    const { order } = this
    const outcome = await this.#mover.move(instanceId, { ...place, fileName: this.#fileName, order })
    if (outcome.kind === 'moved') this.#stage.known.update(instanceId, { instanceID: outcome.instanceID, order })
    return outcome
  }

  async takeBack(): Promise<void> {
    const instanceId = this.#previewId
    if (!instanceId) return
    const answer = await apiService.cpUnloadItem({ instanceId, fileName: this.#fileName })
    if (answer.success) this.#stage.known.remove(this.#fileName, [instanceId])
    this.#stage.watch.plan()
  }
}

function view(subject: LayerSubject, modal: Modal<'save'>): TemplateResult {
  const choose = (order: number) => {
    subject.order = order
    subject.isChosen = true
    modal.redraw()
    void subject.place()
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
          value: subject.order,
          text: layerName(subject.order),
          fromMiddle: true,
          onInput: choose,
        })}
        <output>${i18n.t('cp.items.layerCurrent', { value: layerName(subject.order) })}</output>
      </label>
      <div class="cp-dialog-buttons">
        <button class="cp-dialog-btn cancel" type="button" @click=${() => modal.close()}>${i18n.t('common.cancel')}</button>
        <button class="cp-dialog-btn primary" type="button" @click=${() => modal.close('save')}>${i18n.t('common.save')}</button>
      </div>
    </div>
  `
}
