/*
 * Form parts for editing an overlay preset: the settings common to all presets, and the buttons
 * that end a dialog. Nothing is stored here. Each input reports just the member that changed, and
 * the caller merges it into its values and draws again.
 */
import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { ColorOverlayPreset } from '../../../../../bridge/control-panel.ts'
import { i18n } from '../../../../services/i18n.ts'
import { valueSlider } from '../../value-slider.ts'

/** A preset without an id, which the backend assigns. */
export type NewOverlayPreset = Omit<ColorOverlayPreset, 'id'>

export type PresetValues = Pick<ColorOverlayPreset, 'base_value' | 'overlay_value' | 'smoothing' | 'include_items'>

/** Sliders with the highest value that has an effect in VTube Studio. */
const sliders = [
  ['base_value', 'cp.coBrightness', 100],
  ['overlay_value', 'cp.coIntensity', 100],
  ['smoothing', 'cp.coSmooth', 60],
] as const

/** Returns the fields for settings that all presets have. */
export function valueFields(values: PresetValues, onChange: (change: Partial<PresetValues>) => void): TemplateResult {
  // Reports the box's new state alone, as the sliders do with their member, so the other values
  // can't be overwritten by old ones.
  const toggle = (event: Event) => onChange({ include_items: (event.currentTarget as HTMLInputElement).checked })
  // With live, the box is compared with its real state in the page, not with the value drawn last.
  // A click has already changed the box by then, so without it a value that the caller kept would
  // not be restored.
  return html`
    ${sliders.map(([name, label, max]) =>
      valueSlider({
        id: `cp-co-${name}`,
        label: i18n.t(label),
        min: 0,
        max,
        value: values[name],
        onInput: value => onChange({ [name]: value }),
      }),
    )}
    <label class="checkbox">
      <input type="checkbox" .checked=${live(values.include_items)} @change=${toggle} />${i18n.t('cp.coIncludeItems')}
    </label>
  `
}

/**
 * The confirming button has no handler; it submits the form around it, so these buttons belong
 * inside a form that handles the submit event. Cancel has the type "button" and therefore doesn't
 * submit.
 */
export function dialogButtons(cancel: () => void): TemplateResult {
  return html`
    <div class="cp-dialog-buttons">
      <button class="cp-dialog-btn cancel" type="button" @click=${cancel}>${i18n.t('dialog.cancel')}</button>
      <button class="cp-dialog-btn primary" type="submit">${i18n.t('dialog.confirm')}</button>
    </div>
  `
}
