import { html, nothing, type TemplateResult } from 'lit-html'
import { field } from '../components/field.ts'
import { type Option, select } from '../components/select.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { checkField, type Fault } from './field-check.ts'

export type DialogControl = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/** Controls by the names of their fields. */
export type DialogControls = Record<string, DialogControl>

/** A boolean for a checkbox, trimmed text for everything else. */
export type DialogValues = Record<string, string | boolean>

export interface DialogField {
  readonly name: string
  readonly label: string
  /** `checkbox`, `select`, `textarea`, or a type of input. */
  readonly type?: string
  /** Read when the user confirms, so it may change while the dialog is open. */
  required?: boolean
  /** Says what is wrong with the value, if anything. */
  validate?(value: string | boolean): string | null | undefined
  readonly value?: string
  readonly checked?: boolean
  readonly options?: readonly Option[]
  readonly rows?: number
  readonly placeholder?: string
  readonly readonly?: boolean
  readonly disabled?: boolean
  readonly hint?: string
  /** Answering false puts a checkbox back. */
  onChange?(value: string | boolean, formData: DialogControls, field: DialogField, control: DialogControl): unknown
}

export function fieldGroup(definition: DialogField): TemplateResult {
  const id = `dialog-field-${definition.name}`
  const label = `${inUserLanguage(definition.label)}${definition.required ? ' *' : ''}`
  const hint = definition.hint && inUserLanguage(definition.hint)
  if (definition.type !== 'checkbox') {
    return field({ id, label, control: controlOf(id, definition), hint })
  }
  return html`
    <div class="field">
      <label class="checkbox">
        <input type="checkbox" id=${id} .checked=${definition.checked === true} ?disabled=${definition.disabled} />
        <span>${label}</span>
      </label>
      ${hint ? html`<span class="field-hint">${hint}</span>` : nothing}
    </div>
  `
}

function controlOf(id: string, definition: DialogField): TemplateResult {
  const {
    type = 'text',
    value = '',
    rows = 3,
    placeholder = '',
    disabled = false,
    readonly = false,
    options,
  } = definition
  if (type === 'select') {
    if (!options) throw new Error(`The select field "${definition.name}" has no options`)
    return select({ id, options, value: value || (options[0]?.value ?? ''), disabled })
  }
  return type === 'textarea'
    ? html`<textarea class="input" id=${id} rows=${rows} placeholder=${placeholder} .value=${value}
        ?readonly=${readonly} ?disabled=${disabled}></textarea>`
    : html`<input class="input" id=${id} type=${type} placeholder=${placeholder} .value=${value}
        ?readonly=${readonly} ?disabled=${disabled} />`
}

/** Finds the control of each field in the drawn groups and lets the fields hear of changes. */
export function connectControls(content: HTMLElement, fields: readonly DialogField[]): DialogControls {
  const formData: DialogControls = {}
  const controls = content.querySelectorAll<DialogControl>('.field :is(input, select, textarea)')
  fields.forEach((definition, index) => {
    const control = controls[index]
    if (!control) return
    formData[definition.name] = control
    control.addEventListener('change', () => reportChange(definition, control, formData))
  })
  return formData
}

async function reportChange(definition: DialogField, control: DialogControl, formData: DialogControls): Promise<void> {
  const value = isCheckbox(control) ? control.checked : control.value
  let answer: unknown
  try {
    answer = await definition.onChange?.(value, formData, definition, control)
  } catch (error) {
    console.error('[DialogManager] field onChange failed:', error)
    answer = false
  }
  if (answer === false && isCheckbox(control)) control.checked = !value
}

/** Checks every field. The wrong ones say why, and the first has the focus. Gives the values, or null when one is wrong. */
export function collectFormValues(fields: readonly DialogField[], formData: DialogControls): DialogValues | null {
  const values: DialogValues = {}
  const wrong: DialogControl[] = []
  for (const [name, control] of Object.entries(formData)) {
    const definition = fields.find(candidate => candidate.name === name)
    if (checkField(control, () => faultOf(definition, control))) values[name] = valueIn(control)
    else wrong.push(control)
  }
  wrong[0]?.focus()
  return wrong.length === 0 ? values : null
}

function faultOf(definition: DialogField | undefined, control: DialogControl): Fault | null {
  const value = valueIn(control)
  if (definition?.required && !value) return { text: definition.placeholder || i18n.t('dialog.required') }
  const text = definition?.validate?.(value)
  return text ? { text, isAnnounced: true } : null
}

function valueIn(control: DialogControl): string | boolean {
  return isCheckbox(control) ? control.checked : control.value.trim()
}

function isCheckbox(control: DialogControl): control is HTMLInputElement {
  return control.type === 'checkbox'
}
