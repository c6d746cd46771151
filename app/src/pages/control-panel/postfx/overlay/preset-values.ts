import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { OverlayPreset } from '../../../../../bridge/control-panel.ts'
import { i18n } from '../../../../services/i18n.ts'
import { valueSlider } from '../../value-slider.ts'

/** The backend gives it its id. */
export type NewOverlayPreset = Omit<OverlayPreset, 'id'>

export type PresetValues = Pick<OverlayPreset, 'base_value' | 'overlay_value' | 'smoothing' | 'include_items'>

const sliders = [
  ['base_value', 'cp.coBrightness'],
  ['overlay_value', 'cp.coIntensity'],
  ['smoothing', 'cp.coSmooth'],
] as const

/** What all presets can be set to. */
export function valueFields(values: PresetValues, onChange: (change: Partial<PresetValues>) => void): TemplateResult {
  const toggle = (event: Event) => onChange({ include_items: (event.currentTarget as HTMLInputElement).checked })
  return html`
    ${sliders.map(([name, label]) =>
      valueSlider({
        id: `cp-co-${name}`,
        label: i18n.t(label),
        min: 0,
        max: 100,
        value: values[name],
        onInput: value => onChange({ [name]: value }),
      }),
    )}
    <label class="checkbox">
      <input type="checkbox" .checked=${live(values.include_items)} @change=${toggle} />${i18n.t('cp.coIncludeItems')}
    </label>
  `
}

export function dialogButtons(cancel: () => void): TemplateResult {
  return html`
    <div class="cp-dialog-buttons">
      <button class="cp-dialog-btn cancel" type="button" @click=${cancel}>${i18n.t('dialog.cancel')}</button>
      <button class="cp-dialog-btn primary" type="submit">${i18n.t('dialog.confirm')}</button>
    </div>
  `
}
