/*
 * Draws the rows for an effect's settings from their definitions and a map of current values. A
 * setting that takes a file gets a button row, while others get a label, an input that suits the
 * type and, for some types, a readout. No listeners are attached here: the elements carry data
 * attributes that name the setting and, for file buttons, the action.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { PostProcessingConfigEntry, PostProcessingEffect } from '../../../../../bridge/control-panel.ts'
import { i18n } from '../../../../services/i18n.ts'
import { type FileSource, fileSourceOf, idOf } from './effect-draft.ts'
import { effectName } from './effect-names.ts'

/** Current values of an effect's settings, and whether they can be changed. */
export interface SettingsState {
  /**
   * Keyed by `configID`. Values are text for every type: a switch is on only for 'true', and a
   * colour is hex digits without the leading #.
   */
  readonly values: ReadonlyMap<string, string>
  readonly isLocked: boolean
}

export function settingRow(
  effect: PostProcessingEffect,
  entry: PostProcessingConfigEntry,
  state: SettingsState,
): TemplateResult {
  // Checked before the type, since a file setting would otherwise get the ordinary control for its
  // `entry.type`.
  const source = fileSourceOf(effect, entry)
  if (source) return fileRow(entry, source, state)
  return html`<div class="cp-value-row">${settingControl(entry, state)}</div>`
}

/** Returns the name of a setting, its control and its value. */
export function settingControl(
  entry: PostProcessingConfigEntry,
  { values, isLocked }: SettingsState,
  labelClass = '',
): TemplateResult {
  const configID = idOf(entry)
  // A missing value becomes empty text, so a float without one reads 0.00, as `Number('')` is 0.
  const value = values.get(configID) ?? ''
  const id = `pp-${configID}`
  // All entries are computed, but only the one for this type is used, so a NaN from a colour does
  // no harm. Empty text means no readout. An int of '0' is still shown, because it is non-empty
  // text.
  const shown = { float: Number(value).toFixed(2), int: value, color: value, bool: '', sceneitem: '', string: '' }[
    entry.type
  ]
  return html`
    <label class=${labelClass} for=${id} title=${configID}>${effectName(entry)}</label>
    ${control(entry, { id, configID, value, isLocked })}
    ${shown ? html`<output for=${id}>${shown}</output>` : nothing}
  `
}

interface Control {
  readonly id: string
  readonly configID: string
  readonly value: string
  readonly isLocked: boolean
}

/**
 * `live` compares with what the element holds now, not with the last rendered value. Without it,
 * an input that the user has moved would keep its position when the stored value is unchanged.
 */
function control(entry: PostProcessingConfigEntry, setting: Control): TemplateResult {
  const { id, configID, value, isLocked } = setting
  switch (entry.type) {
    case 'float':
      return range(setting, entry.floatMin, entry.floatMax, 0.01)
    case 'int':
      return range(setting, entry.intMin, entry.intMax, 1)
    case 'bool':
      return html`
        <input class="switch" type="checkbox" role="switch" id=${id} data-config-id=${configID} ?disabled=${isLocked}
          .checked=${live(value === 'true')} />
      `
    case 'color':
      // A colour input takes exactly six hex digits, so 'FF8000CC' becomes '#ff8000', while the
      // readout keeps all eight. The browser reports lower case, so upper case here would look
      // like a difference to `live` at each redraw.
      return html`
        <input class="swatch-input" type="color" id=${id} data-config-id=${configID} ?disabled=${isLocked}
          .value=${live(`#${value.slice(0, 6).toLowerCase()}`)} />
      `
    default:
      return html`
        <input class="input" type="text" id=${id} data-config-id=${configID} ?disabled=${isLocked} .value=${live(value)} />
      `
  }
}

function range({ id, configID, value, isLocked }: Control, min: number, max: number, step: number): TemplateResult {
  // Position on the track in percent: 0 between -1 and 3 gives 25. Equal bounds give 0 instead of
  // a division by zero.
  const at = max > min ? ((Number(value) - min) / (max - min)) * 100 : 0
  // Keep `min`, `max` and `step` before `.value`. They are set in this order, and a slider fits a
  // value to the limits it has at that moment: with the default step of 1, 0.25 would be rounded
  // to 0.
  return html`
    <input class="slider" type="range" min=${min} max=${max} step=${step} id=${id} data-config-id=${configID}
      ?disabled=${isLocked} style="--at: ${at}%" .value=${live(value)} />
  `
}

const fileTexts: Readonly<Record<FileSource, { readonly title: string; readonly choose: string }>> = {
  backgrounds: { title: 'cp.ppPickBackgroundTitle', choose: 'cp.ppPickBackground' },
  items: { title: 'cp.ppPickItemTitle', choose: 'cp.ppPickItem' },
}

function fileRow(
  entry: PostProcessingConfigEntry,
  source: FileSource,
  { values, isLocked }: SettingsState,
): TemplateResult {
  const configID = idOf(entry)
  // Undefined and empty text both mean that no file is chosen: the button then invites the user to
  // choose one, and there is nothing to clear.
  const value = values.get(configID)
  const { title, choose } = fileTexts[source]
  return html`
    <div class="cp-value-row cp-pp-file ${value ? 'has-value' : ''}">
      <span class="cp-pp-label" title=${configID}>${effectName(entry)}</span>
      <button class="btn btn-sm" type="button" title=${i18n.t(title)} ?disabled=${isLocked} data-cp-interactive="1"
        data-cp-action="select-postfx-resource-file" data-config-id=${configID} data-source=${source}
      ><span>${value || i18n.t(choose)}</span></button>
      ${value && !isLocked ? clearButton(configID) : nothing}
    </div>
  `
}

/**
 * Carries no source, so the same button serves backgrounds and items. The label is needed because
 * the visible text is just an x.
 */
function clearButton(configID: string): TemplateResult {
  const title = i18n.t('cp.ppClearFile')
  return html`
    <button class="cp-delete-btn" type="button" title=${title} aria-label=${title} data-cp-interactive="1"
      data-cp-action="clear-postfx-item-file" data-config-id=${configID}>x</button>
  `
}
