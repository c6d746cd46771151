/*
 * Shows a dialog for the wind settings and returns the user's choice without saving it.
 * `askForWind` keeps a draft, which presets and sliders replace through `change`, and each change
 * draws the dialog again. The draft passes through `onSliders` every time, so it holds only values
 * that the sliders can show. Closing with an answer hands over the settings and the key of the
 * message; cancelling gives undefined.
 */
import { html, type TemplateResult } from 'lit-html'
import { type Modal, showModal } from '../../../../components/modal.ts'
import { i18n } from '../../../../services/i18n.ts'
import { valueSlider } from '../../value-slider.ts'
import {
  CP_PHYSICS_WIND_DEFAULT,
  CP_PHYSICS_WIND_QUICK_PRESETS,
  normalizedWind,
  type PhysicsWindSettings,
  type WindForce,
} from './wind-settings.ts'

export interface WindAnswer {
  readonly settings: PhysicsWindSettings
  /** Text key of the message to show. */
  readonly done: string
}

interface WindSlider {
  readonly member: keyof WindForce
  readonly label: string
  readonly min: number
  readonly max: number
  readonly step: number
  readonly unit?: string
}

/**
 * These ranges serve both the display and the rounding in `onSliders`, so changing a step also
 * changes which values can be saved. A negative `min` makes the slider start from its middle.
 */
const sliders: readonly WindSlider[] = [
  { member: 'baseWind', label: 'cp.backgrounds.windBase', min: -100, max: 100, step: 1 },
  { member: 'strength', label: 'cp.backgrounds.windStrength', min: 0, max: 2, step: 0.05 },
  { member: 'windMultiplier', label: 'cp.backgrounds.windMultiplier', min: 0, max: 2, step: 0.05 },
  { member: 'durationSeconds', label: 'cp.backgrounds.windDuration', min: 0.5, max: 120, step: 0.5, unit: ' s' },
  { member: 'updateIntervalSeconds', label: 'cp.backgrounds.windInterval', min: 0.5, max: 5, step: 0.1, unit: ' s' },
  { member: 'overrideSeconds', label: 'cp.backgrounds.windOverride', min: 0.5, max: 5, step: 0.1, unit: ' s' },
]

/** Asks for wind settings. Undefined if the user cancelled. */
export function askForWind(settings: PhysicsWindSettings): Promise<WindAnswer | undefined> {
  let draft = onSliders(settings)
  return showModal<WindAnswer>({
    layer: 'cp-dialog-overlay',
    content: modal => {
      const change = (force: Partial<WindForce>) => {
        // A slider sends one member and a preset may send several; the rest of the draft stays.
        // The draft must be replaced before the redraw, which reads it again.
        draft = onSliders({ ...draft, ...force })
        modal.redraw()
      }
      return view(draft, change, modal)
    },
  })
}

function view(
  draft: PhysicsWindSettings,
  change: (force: Partial<WindForce>) => void,
  modal: Modal<WindAnswer>,
): TemplateResult {
  // Closes the dialog at once with the defaults, rather than putting them into the draft.
  const reset = () => modal.close({ settings: CP_PHYSICS_WIND_DEFAULT, done: 'cp.backgrounds.windResetDone' })
  const save = () => modal.close({ settings: draft, done: 'cp.backgrounds.windSaved' })
  return html`
    <div class="cp-dialog" tabindex="-1">
      <header>
        <div class="cp-dialog-title">${i18n.t('cp.backgrounds.windDialogTitle')}</div>
        <div class="cp-dialog-subtitle">${i18n.t('cp.backgrounds.windDialogSubtitle')}</div>
      </header>
      <div class="segmented cp-wind-presets">
        ${CP_PHYSICS_WIND_QUICK_PRESETS.map(
          ({ label, force }) => html`<button type="button" @click=${() => change(force)}>${i18n.t(label)}</button>`,
        )}
      </div>
      <div class="cp-dialog-values">
        ${sliders.map(({ member, label, ...range }) =>
          valueSlider({
            ...range,
            id: `cp-wind-${member}`,
            label: i18n.t(label),
            value: draft[member],
            fromMiddle: range.min < 0,
            onInput: value => change({ [member]: value }),
          }),
        )}
      </div>
      <div class="cp-dialog-buttons">
        <button class="cp-dialog-btn btn-ghost cp-dialog-clear" type="button" @click=${reset}>${i18n.t('common.resetDefault')}</button>
        <button class="cp-dialog-btn cancel" type="button" @click=${() => modal.close()}>${i18n.t('common.cancel')}</button>
        <button class="cp-dialog-btn primary" type="button" @click=${save}>${i18n.t('common.save')}</button>
      </div>
    </div>
  `
}

/** Rounds the settings to the steps of the sliders, so that the saved values are those shown. */
export function onSliders(settings: PhysicsWindSettings): PhysicsWindSettings {
  const values = sliders.map(({ member, min, step }) => {
    // Removes floating-point noise before rounding. An interval of 1.15 gives (1.15 - 0.5) / 0.1,
    // slightly less than 6.5, which would round down to 6. With `toFixed` it is 6.5 and becomes 7
    // steps, thus 1.2.
    const steps = Math.round(Number(((settings[member] - min) / step).toFixed(6)))
    // The product has noise as well: 3 * 0.05 is 0.15000000000000002, and two decimals are enough
    // for every step above.
    return [member, Number((min + steps * step).toFixed(2))]
  })
  // Rounding alone does not keep a value between `min` and `max`, so the limits are applied
  // afterwards. Members without a slider, such as `maxGroups`, come from `settings`.
  return normalizedWind({ ...settings, ...Object.fromEntries(values) })
}
