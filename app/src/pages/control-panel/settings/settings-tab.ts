/*
 * Draws the settings and turns each input into a saved change. Button clicks arrive through
 * `handleClick`, which reads data attributes, while sliders and the switch call their callbacks.
 * The handlers store the value through `this.cp` or `vtsEngine`, and most of them then redraw the
 * tab and show a message. The view holds no state of its own: each render reads the current values
 * from those two places.
 */
import { html, render, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { switchRow } from '../../../components/switch-row.ts'
import { showSuccess } from '../../../utils/toast.ts'
import { cardHeight, cardWidth } from '../frame/view-settings.ts'
import type { CardSize, PanelSettings } from '../panel.ts'
import { CPTabBase } from '../tab-base.ts'
import { rangeRow } from './range-row.ts'
import { vtsEngine } from './vts-engine.ts'
import './settings.css'

type ActionsMode = PanelSettings['cardActionsMode']

/**
 * Translation keys, not texts. 'custom' has a label but no button, because it results from moving
 * the width or height slider.
 */
const sizeLabels: Readonly<Record<CardSize['preset'], string>> = {
  small: 'cp.settings.sizeSmall',
  medium: 'cp.settings.sizeMedium',
  large: 'cp.settings.sizeLarge',
  custom: 'cp.settings.sizeCustom',
}

/**
 * `label` is for the mode's button, `saved` for the message after choosing it.
 */
const modes: Readonly<Record<ActionsMode, { readonly label: string; readonly saved: string }>> = {
  always: { label: 'cp.settings.alwaysShow', saved: 'cp.settings.cardButtonsAlwaysSaved' },
  hover: { label: 'cp.settings.hoverShow', saved: 'cp.settings.cardButtonsHoverSaved' },
}

/** The settings of the control panel. Each change is saved at once. */
export class CPSettingsTab extends CPTabBase {
  /**
   * lit-html updates the parts that changed when it renders into the same container again, so this
   * can run repeatedly while a slider is being moved.
   */
  render(container: HTMLElement): void {
    render(this.#view(), container)
  }

  /**
   * Returns true if the click was on one of this tab's size or mode buttons, and false for a click
   * elsewhere.
   */
  override handleClick(event: MouseEvent): boolean {
    // `closest` also finds the button when the click lands on an element inside it. Without a
    // button the empty object leaves both names undefined.
    const { cardSize, cardActions } = (event.target as HTMLElement).closest('button')?.dataset ?? {}
    if (cardSize) this.#choosePreset(cardSize)
    else if (cardActions) this.#chooseMode(cardActions as ActionsMode)
    return Boolean(cardSize || cardActions)
  }

  #choosePreset(name: string): void {
    // The name comes from the page as plain text, so it is looked up among the known presets. An
    // unknown one changes nothing and shows no message.
    const chosen = Object.entries(this.cp._getCardSizePresets()).find(([preset]) => preset === name)
    if (!chosen) return
    // The message names the preset that `setCardSizeSettings` returned, not the one that was asked
    // for.
    const { preset } = this.#resize({ preset: name as CardSize['preset'], ...chosen[1] })
    showSuccess(this.t('cp.settings.cardSizeSaved', '', { name: this.t(sizeLabels[preset]) }))
  }

  /**
   * Shared by the preset buttons and the two size sliders. It shows no message itself, as the
   * sliders call it on input, which would give a message for each movement.
   */
  #resize(change: Partial<CardSize>): CardSize {
    const size = this.cp.setCardSizeSettings(change)
    this.#redraw()
    return size
  }

  #chooseMode(wanted: ActionsMode): void {
    // The returned mode picks the message, so the text matches what the panel reports and not
    // merely what the button asked for.
    const mode = this.cp.setCardActionsMode(wanted)
    this.#redraw()
    showSuccess(this.t(modes[mode].saved))
  }

  #setPollInterval(seconds: number): void {
    this.cp.settings.pollInterval = seconds
    this.cp.saveSettings()
    // Must come after the new interval is set. The optional calls skip this step if the tab or its
    // method isn't there.
    this.cp.getTab('expressions')?._startPolling?.()
    this.#redraw()
    showSuccess(this.t('cp.settingSaved'))
  }

  /**
   * Needs no redraw, unlike the other setters: nothing else in the view depends on this value.
   */
  #setSkipBuiltin(isSkipped: boolean): void {
    this.cp.settings.skipBuiltinAssetsOnExport = isSkipped
    this.cp.saveSettings()
    showSuccess(this.t(isSkipped ? 'cp.settings.skipBuiltinEnabled' : 'cp.settings.skipBuiltinDisabled'))
  }

  #setRequestInterval(milliseconds: number): void {
    // The engine keeps its interval in its own stored state, not in `cp.settings`, so
    // `saveSettings` isn't needed. It limits the value to 10 to 100, the same range as the slider.
    vtsEngine.setInterval(milliseconds)
    this.#redraw()
    showSuccess(this.t('cp.settings.requestIntervalSaved', '', { value: milliseconds }))
  }

  #redraw(): void {
    // Without a container there is nothing to draw. The setting is stored by then, and the next
    // render shows it.
    const container = this.getContainer()
    if (container) this.render(container)
  }

  /**
   * Both interval sliders use `onChange` rather than `onInput`, because each call stores the value
   * and shows a message. If a range here changes, the limits in the engine must still cover it, or
   * the message would name a value that wasn't stored.
   */
  #view(): TemplateResult {
    const { pollInterval, skipBuiltinAssetsOnExport } = this.cp.settings
    return html`
      <div class="cp-settings">
        <h2>${this.t('cp.settingsTitle')}</h2>

        <h3 class="section-title">${this.t('cp.settings.pollGroup')}</h3>
        <div class="card">
          ${rangeRow({
            id: 'cp-poll-interval',
            label: this.t('cp.settingPollInterval'),
            hint: this.t('cp.settingPollIntervalHint'),
            min: 0.5,
            max: 5,
            step: 0.5,
            value: pollInterval,
            unit: 's',
            onChange: seconds => this.#setPollInterval(seconds),
          })}
        </div>

        <h3 class="section-title">${this.t('cp.settings.cardSizeGroup')}</h3>
        <div class="card">${this.#cardRows()}${this.#sample()}</div>

        <h3 class="section-title">${this.t('cp.settings.shareExportGroup')}</h3>
        <div class="card">
          ${switchRow({
            id: 'cp-skip-builtin',
            label: this.t('cp.settings.skipBuiltinAssets'),
            hint: this.t('cp.settings.skipBuiltinAssetsHint'),
            checked: skipBuiltinAssetsOnExport,
            onChange: isSkipped => this.#setSkipBuiltin(isSkipped),
          })}
        </div>

        <h3 class="section-title">${this.t('cp.settings.engineGroup')}</h3>
        <div class="card">
          ${rangeRow({
            id: 'cp-request-interval',
            label: this.t('cp.settings.requestInterval'),
            hint: this.t('cp.settings.requestIntervalHint'),
            min: 10,
            max: 100,
            step: 5,
            value: vtsEngine.getInterval(),
            unit: 'ms',
            ends: [this.t('cp.settings.highFrequency'), this.t('cp.settings.lowFrequency')],
            onChange: milliseconds => this.#setRequestInterval(milliseconds),
          })}
        </div>
      </div>
    `
  }

  /**
   * The active button is derived from the stored preset. A size slider sends 'custom' together
   * with its own dimension, so no preset button stays active after it moves. `cardWidth` and
   * `cardHeight` are spread first, so that the members written here win over theirs.
   */
  #cardRows(): TemplateResult {
    const { cardSize, cardActionsMode } = this.cp.settings
    return html`
      <div class="setting-row">
        <div class="setting-text">
          ${this.t('cp.settings.cardSizeLabel')}
          <span class="field-hint">${this.t('cp.settings.cardSizeHint')}</span>
        </div>
        <div class="segmented" role="group" aria-label=${this.t('cp.settings.cardSizePresets')}>
          ${(['small', 'medium', 'large'] as const).map(
            preset => html`
              <button class=${cardSize.preset === preset ? 'active' : ''} type="button" data-card-size=${preset}
                aria-pressed=${cardSize.preset === preset}>${this.t(sizeLabels[preset])}</button>
            `,
          )}
        </div>
      </div>
      ${rangeRow({
        ...cardWidth,
        id: 'cp-card-width',
        label: this.t('cp.settings.width'),
        step: 10,
        value: cardSize.width,
        unit: 'px',
        onInput: width => this.#resize({ preset: 'custom', width }),
      })}
      ${rangeRow({
        ...cardHeight,
        id: 'cp-card-height',
        label: this.t('cp.settings.height'),
        step: 10,
        value: cardSize.height,
        unit: 'px',
        onInput: height => this.#resize({ preset: 'custom', height }),
      })}
      <div class="setting-row">
        <div class="setting-text">
          ${this.t('cp.settings.cardButtons')}
          <span class="field-hint">${this.t('cp.settings.cardButtonsHint')}</span>
        </div>
        <div class="segmented" role="group" aria-label=${this.t('cp.settings.cardButtonsMode')}>
          ${(['always', 'hover'] as const).map(
            mode => html`
              <button class=${cardActionsMode === mode ? 'active' : ''} type="button" data-card-actions=${mode}
                aria-pressed=${cardActionsMode === mode}>${this.t(modes[mode].label)}</button>
            `,
          )}
        </div>
      </div>
    `
  }

  /** A sample card in the chosen size. Hidden in narrow windows. */
  #sample(): TemplateResult {
    // The controls in the sample are spans, not buttons, so `handleClick` finds no action on them.
    // It is hidden from screen readers because it would announce a card that doesn't exist.
    return html`
      <div class="setting-sample" aria-hidden="true">
        <div class="cp-card">
          <div class="cp-card-name">${this.t('cp.settings.sampleCard')}</div>
          <div class="cp-card-file">heart_eyes.exp3.json</div>
          <div class="cp-card-keys">
            <span class="cp-shortcut-tag">Ctrl</span><span class="cp-shortcut-tag plus">+</span><span class="cp-shortcut-tag">1</span>
          </div>
          <div class="cp-card-actions">
            <span class="cp-favorite-btn active"><span class="icon">⭐</span></span>
            <span class="cp-action-btn">${icon('pencil', '✏')}</span>
            <span class="cp-action-btn">${icon('keyboard', '⌨')}</span>
          </div>
        </div>
      </div>
    `
  }
}
