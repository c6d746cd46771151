import { html, nothing, type TemplateResult } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { field } from '../components/field.ts'
import { type Option, select } from '../components/select.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { checkField, type FieldProblem } from './field-check.ts'

export type DialogControl = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/** Controls by field name. */
export type DialogControls = Record<string, DialogControl>

/** Values by field name: a boolean for a checkbox, else trimmed text. */
export type DialogValues = Record<string, string | boolean>

export interface DialogField {
  readonly name: string
  readonly label: string
  /** `checkbox`, `select`, `textarea` or a type of `<input>`. */
  readonly type?: string
  /** Callers may change this while the dialog is open. They must redraw it then. */
  required?: boolean
  /** Returns what is wrong with the value, if anything. */
  validate?(value: string | boolean): string | null | undefined
  readonly value?: string
  readonly checked?: boolean
  readonly options?: readonly Option[]
  readonly rows?: number
  readonly placeholder?: string
  readonly readonly?: boolean
  readonly disabled?: boolean
  readonly hint?: string
  /** Return false to undo the change of a checkbox. */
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
    // Rendering the options again would undo the user's choice
    return html`${guard([], () => select({ id, options, value: value || (options[0]?.value ?? ''), disabled }))}`
  }
  return type === 'textarea'
    ? html`<textarea class="input" id=${id} rows=${rows} placeholder=${placeholder} .value=${value}
        ?readonly=${readonly} ?disabled=${disabled}></textarea>`
    : html`<input class="input" id=${id} type=${type} placeholder=${placeholder} .value=${value}
        ?readonly=${readonly} ?disabled=${disabled} />`
}

/** Finds the control of each field, and calls the field's `onChange` when its value changes. */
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

/**
 * Checks every field. Invalid ones show why, and the first of them gets the focus. Returns the values, or null when a
 * field is invalid.
 */
export function collectFormValues(fields: readonly DialogField[], formData: DialogControls): DialogValues | null {
  const values: DialogValues = {}
  const invalidControls: DialogControl[] = []
  for (const [name, control] of Object.entries(formData)) {
    const definition = fields.find(candidate => candidate.name === name)
    if (checkField(control, () => problemOf(definition, control))) values[name] = valueIn(control)
    else invalidControls.push(control)
  }
  invalidControls[0]?.focus()
  return invalidControls.length === 0 ? values : null
}

function problemOf(definition: DialogField | undefined, control: DialogControl): FieldProblem | null {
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
