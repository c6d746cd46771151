/*
 * Shows the load settings of one item in a modal and lets the user try them out on the item in
 * VTube Studio. The form is the single source: fields, sliders, pad and wheel write to it, and the
 * view, the preview and saving read from it. Changes of numbers pass through one method that
 * updates the form, redraws and then moves the preview. Settings are stored only when the modal
 * closes with `save`, while the previewed item follows the edits before that.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { Modal } from '../../../../components/modal.ts'
import { slider } from '../../../../components/slider.ts'
import { i18n } from '../../../../services/i18n.ts'
import { showSuccess } from '../../../../utils/toast.ts'
import type { ItemController } from '../item-controller.ts'
import { layerName } from '../layers.ts'
import { getLoadSettings, keepOffModel, setLoadSettings } from '../load-settings.ts'
import { ItemPreview } from './item-preview.ts'
import { dotAt, positionAt } from './position-pad.ts'
import { type FormFlag, type FormNumber, formOf, type SettingsForm, settingsIn, withPosition } from './settings-form.ts'

/** Opens the dialog for an item's load settings, with the item in VTube Studio as the preview. */
export function openLoadSettingsDialog(items: ItemController, fileName: string): void {
  // Without a known item, nothing opens.
  if (items.known.find(fileName)) new LoadSettingsDialog(items, fileName).open()
}

class LoadSettingsDialog {
  readonly #items: ItemController
  readonly #fileName: string
  readonly #preview: ItemPreview
  readonly #modal: Modal<'save'>
  #form: SettingsForm

  constructor(items: ItemController, fileName: string) {
    this.#items = items
    this.#fileName = fileName
    this.#form = formOf(getLoadSettings(fileName))
    // The callback needs the modal, which is created one line later, hence the optional access.
    this.#preview = new ItemPreview(items, fileName, () => this.#modal?.redraw())
    this.#modal = new Modal({ layer: 'cp-dialog-overlay', content: modal => this.#view(modal) })
  }

  async open(): Promise<void> {
    const answer = await this.#modal.open()
    // The modal can close in the middle of a drag. Clearing the flag here doesn't depend on the
    // pad still getting its last pointer event.
    this.#items.isDragged = false
    if (answer !== 'save') return
    const settings = { ...settingsIn(this.#form), useTransform: true }
    setLoadSettings(this.#fileName, settings)
    // Writes the separate runtime record too, which `isKeptOffModel` reads besides the load
    // settings.
    if (settings.unpinFromModel) keepOffModel(this.#fileName)
    this.#items.redraw()
    showSuccess(i18n.t('cp.items.loadSettingsSaved'))
  }

  /**
   * The form has to change first, since both the redraw and the move read it. Typed text is passed
   * on as it is, so that an unfinished number isn't rewritten under the user's cursor.
   */
  #move(change: Partial<Readonly<Record<FormNumber, number | string>>>): void {
    this.#form = withPosition(this.#form, change)
    this.#modal.redraw()
    void this.#preview.move(settingsIn(this.#form))
  }

  /** Changes the position, and loads the item if necessary, so that the user sees the change. */
  async #moveLoaded(change: Partial<Readonly<Record<FormNumber, number>>>): Promise<void> {
    // The load starts with the settings from before the change, and isn't awaited yet, so that the
    // form reacts at once. The move does nothing while no instance is loaded. After a new load,
    // the form is therefore sent once more, with everything that changed in the meantime.
    const connected = this.#preview.connect(settingsIn(this.#form))
    this.#move(change)
    if ((await connected) === 'new') await this.#preview.move(settingsIn(this.#form))
  }

  /**
   * One listener object serves the three pointer events of the pad. The arrow function keeps
   * `this` bound to the dialog.
   */
  #drag = {
    handleEvent: (event: PointerEvent) => {
      const pad = event.currentTarget as HTMLElement
      const { type, pointerId, clientX, clientY } = event
      const position = () => positionAt(clientX, clientY, pad.getBoundingClientRect())
      if (type === 'pointerdown' && event.button === 0) {
        // With the pointer captured, the pad keeps getting moves when the mouse leaves it. The
        // capture also tells a drag from mere hovering in the branch for `pointermove`, and losing
        // it ends the drag, whether the button was released or the pointer was cancelled.
        pad.setPointerCapture(pointerId)
        this.#items.isDragged = true
        void this.#moveLoaded(position())
      } else if (type === 'pointermove' && pad.hasPointerCapture(pointerId)) this.#move(position())
      else if (type === 'lostpointercapture') this.#items.isDragged = false
    },
  }

  #resize = (event: WheelEvent): void => {
    // Keeps the wheel from scrolling the dialog as well.
    event.preventDefault()
    const size = settingsIn(this.#form).size + (event.deltaY < 0 ? 0.02 : -0.02)
    // A step up turns 0.32 into 0.34. The limits are the same as those that the preview applies,
    // so the form doesn't run ahead of the item.
    void this.#moveLoaded({ size: Math.min(1, Math.max(0.01, size)) })
  }

  #turn = (event: WheelEvent): void => {
    event.preventDefault()
    // Rounds to whole degrees: a step up from 12.4 gives 17. The angle doesn't wrap around, so it
    // can go beyond 360.
    void this.#moveLoaded({ rotation: Math.round(settingsIn(this.#form).rotation + (event.deltaY < 0 ? 5 : -5)) })
  }

  #renew = async (): Promise<void> => {
    await this.#preview.renew(settingsIn(this.#form))
    // Sends the form as it is now, because it may have changed while the item was loading.
    await this.#preview.move(settingsIn(this.#form))
  }

  #view(modal: Modal<'save'>): TemplateResult {
    const { state } = this.#preview
    return html`
      <div class="cp-dialog cp-dialog-wide" tabindex="-1" data-preview=${state}>
        <header>
          <div class="cp-dialog-title">${i18n.t('cp.items.loadSettingsDialogTitle')}</div>
          <div class="cp-dialog-subtitle">${this.#fileName}</div>
        </header>
        <div class="cp-load-settings-values">
          ${this.#flag('uniqueInstance', 'cp.items.uniqueInstanceHint')}
          ${this.#flag('useTransform', 'cp.items.useTransform')}
          ${this.#number('positionX', 'X', { step: 0.01 })}
          ${this.#number('positionY', 'Y', { step: 0.01 })}
          ${this.#number('size', i18n.t('cp.items.size'), { step: 0.01, max: 1 })}
          ${this.#number('fadeTime', i18n.t('cp.items.fadeIn'), { step: 0.1, max: 2 })}
          ${this.#slide('rotation', 'cp.items.rotation', 360)}
          ${this.#slide('order', 'cp.items.layer', 20)}
          ${this.#pad()}
          ${this.#flag('locked', 'cp.items.lockedHint')}
          ${this.#flag('unpinFromModel', 'cp.items.unpinHint')}
          ${this.#flag('flipped', 'cp.items.flippedHint')}
        </div>
        <div class="cp-dialog-buttons">
          <button class="cp-dialog-btn cancel" type="button" @click=${() => modal.close()}>${i18n.t('common.cancel')}</button>
          <button class="cp-dialog-btn" type="button" @click=${this.#renew}>${i18n.t('cp.items.loadPreview')}</button>
          <button class="cp-dialog-btn primary" type="button" @click=${() => modal.close('save')}>${i18n.t('common.save')}</button>
        </div>
      </div>
    `
  }

  #flag(name: FormFlag, key: string): TemplateResult {
    // A flag changes only the form. The preview gets it with its next load, as a move carries just
    // position, size, rotation and layer.
    const set = (event: Event) => {
      const { checked } = event.currentTarget as HTMLInputElement
      this.#form = { ...this.#form, flags: { ...this.#form.flags, [name]: checked } }
    }
    return html`
      <label class="checkbox">
        <input type="checkbox" .checked=${live(this.#form.flags[name])} @change=${set} />${i18n.t(key)}
      </label>
    `
  }

  #number(name: FormNumber, label: string, limits: NumberLimits): TemplateResult {
    return html`<label class="field"><span>${label}</span>${this.#input(name, limits)}</label>`
  }

  /**
   * Only fields with a maximum get a minimum of 0. The others, such as X or the layer, accept
   * negative numbers. `live` compares with what the field holds now, not with the last drawn
   * value, so that a drag also replaces typed text.
   */
  #input(name: FormNumber, { step, max }: NumberLimits): TemplateResult {
    return html`
      <input class="input" type="number" step=${step} min=${max === undefined ? nothing : 0} max=${max ?? nothing}
        placeholder=${name === 'order' ? i18n.t('cp.items.defaultLayer') : nothing}
        .value=${live(this.#form.numbers[name])}
        @input=${(event: Event) => this.#move({ [name]: (event.currentTarget as HTMLInputElement).value })}
        @wheel=${name === 'rotation' ? this.#turn : nothing} />
    `
  }

  /** Returns a slider, and a number field for values beyond the slider's range. */
  #slide(name: 'rotation' | 'order', key: string, reach: number): TemplateResult {
    const label = i18n.t(key)
    // The slider stops at its ends while the number field shows the real value: a rotation of 500
    // puts the slider at 360. Without a layer, the slider rests at 0, but the value stays null
    // until it is moved.
    const value = settingsIn(this.#form)[name]
    const row = name === 'order' ? 'in-layer' : 'in-rotation'
    return html`
      <label class="field field-wide ${row}">
        <span>${label}${name === 'order' ? html`<output>${layerName(value)}</output>` : nothing}</span>
        ${slider({
          id: `cp-load-settings-${name}`,
          min: -reach,
          max: reach,
          value: Math.min(reach, Math.max(-reach, value ?? 0)),
          fromMiddle: true,
          onInput: moved => void this.#moveLoaded({ [name]: moved }),
        })}
      </label>
      <label class="field field-beside ${row}"><span>${label}</span>${this.#input(name, { step: 1 })}</label>
    `
  }

  #pad(): TemplateResult {
    // The dot follows the form and not the answer from VTube Studio, so it moves without delay.
    const { left, top } = dotAt(settingsIn(this.#form))
    const image = this.#items.known.find(this.#fileName)?.thumbnailFileUrl
    const help = i18n.t('cp.items.positionHelp')
    const drag = this.#drag
    return html`
      <div class="cp-position-block">
        <div class="cp-position-pad" role="group" aria-label=${i18n.t('cp.items.positionPreviewControl')}
          @pointerdown=${drag} @pointermove=${drag} @lostpointercapture=${drag} @wheel=${this.#resize}>
          <span class="cp-position-dot" style="left: ${left}%; top: ${top}%" title=${help}>
            ${image ? html`<img src=${image} alt="" draggable="false" />` : nothing}
          </span>
        </div>
        <span class="cp-preview-status" role="status">${this.#preview.text}</span>
        <span class="field-hint">${help}</span>
      </div>
    `
  }
}

/**
 * Limits of a number field. Leaving out `max` also leaves out the minimum.
 */
interface NumberLimits {
  readonly step: number
  readonly max?: number
}
