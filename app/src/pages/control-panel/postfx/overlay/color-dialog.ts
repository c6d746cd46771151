/*
 * Shows a dialog for a name, a fixed colour and the overlay values, and resolves to a preset made
 * from them. The values live in a variable that each change replaces before a redraw, while name
 * and colour stay in their inputs and are read from the form on submit.
 */
import { html, type TemplateResult } from 'lit-html'
import { field } from '../../../../components/field.ts'
import { type Modal, showModal } from '../../../../components/modal.ts'
import { i18n } from '../../../../services/i18n.ts'
import { checkField } from '../../../../utils/field-check.ts'
import { dialogButtons, type NewOverlayPreset, type PresetValues, valueFields } from './preset-values.ts'

/** Asks for an overlay preset with a fixed colour. Undefined if the user cancelled. */
export function askForColor(): Promise<NewOverlayPreset | undefined> {
  let values: PresetValues = { base_value: 12, overlay_value: 37, smoothing: 21, include_items: true }
  return showModal<NewOverlayPreset>({
    layer: 'cp-dialog-overlay',
    // Runs again on each redraw and so picks up the current `values`.
    content: modal =>
      form(values, modal, change => {
        values = { ...values, ...change }
        modal.redraw()
      }),
  })
}

function form(
  values: PresetValues,
  modal: Modal<NewOverlayPreset>,
  onChange: (change: Partial<PresetValues>) => void,
): TemplateResult {
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    const form = event.currentTarget as HTMLFormElement
    const field = form.elements.namedItem('name') as HTMLInputElement
    const name = () => field.value.trim()
    // A name of spaces only counts as missing: the dialog stays open and the field gets the focus.
    if (!checkField(field, () => (name() ? null : { text: i18n.t('cp.coNameMissing'), isAnnounced: true })))
      return field.focus()
    // Redraws leave the name and colour inputs alone, since their markup has no changing parts, so
    // the form still holds what the user entered.
    modal.close(colorPreset(name(), String(new FormData(form).get('color')), values))
  }
  return html`
    <form class="cp-dialog" novalidate @submit=${submit}>
      <div class="cp-dialog-title">${i18n.t('cp.coNewCustomTitle')}</div>
      ${field({
        id: 'cp-co-name',
        label: i18n.t('cp.coName'),
        control: html`<input class="input" id="cp-co-name" name="name" type="text" maxlength="40" />`,
      })}
      ${field({
        id: 'cp-co-color',
        label: i18n.t('cp.coColor'),
        control: html`<input class="swatch-input" id="cp-co-color" name="color" type="color" value="#ff9ff3" />`,
      })}
      ${valueFields(values, onChange)}
      ${dialogButtons(() => modal.close())}
    </form>
  `
}

/** `color` is a hex colour such as `#ff9ff3`. */
function colorPreset(name: string, color: string, values: PresetValues): NewOverlayPreset {
  // Two hex digits become a share of 1. For `#ff9ff3`, index 1 reads "ff" = 255, giving 1; index 3
  // reads "9f" = 159, about 0.62; index 5 reads "f3" = 243, about 0.95.
  const part = (index: number) => Number.parseInt(color.slice(index, index + 2), 16) / 255
  return {
    name,
    on: true,
    is_static_color: true,
    static_color: { r: part(1), g: part(3), b: part(5), a: 0.1 },
    ...values,
    window_name: '',
    display_id: '',
    display: 1,
  }
}
