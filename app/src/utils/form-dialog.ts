import { html, nothing } from 'lit-html'
import { dialogBox } from '../components/dialog-box.ts'
import { Modal } from '../components/modal.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import {
  collectFormValues,
  connectControls,
  type DialogControls,
  type DialogField,
  type DialogValues,
  fieldGroup,
} from './dialog-fields.ts'

export interface DialogOptions {
  readonly title?: string
  readonly message?: string
  readonly fields?: readonly DialogField[]
  readonly confirmText?: string
  readonly cancelText?: string
  /** Text of an optional third button. */
  readonly secondaryText?: string
  /** Value of `dialogAction` when the user presses the third button. */
  readonly secondaryValue?: string
  afterRender?(context: DialogContext): void
}

export interface DialogContext {
  readonly overlay: HTMLElement
  readonly dialog: HTMLElement
  /** Contains the message, then one group for each field. */
  readonly content: HTMLElement
  readonly formData: DialogControls
  /** Call this after changing which fields are required, to show it in their labels. */
  redraw(): void
}

interface FormDialog {
  /** The modal's answer contains the values of the fields. */
  readonly modal: Modal<DialogValues>
  readonly context: DialogContext
}

/** Creates the dialog without showing it. Throws when a field can't be rendered. */
export function createFormDialog(options: DialogOptions): FormDialog {
  const fields = options.fields ?? []
  const submit = (more: DialogValues) => {
    const values = collectFormValues(fields, context.formData)
    if (values) modal.close({ ...values, ...more })
  }
  const actions: FormActions = { cancel: () => modal.close(), submit }
  const modal = new Modal<DialogValues>({ content: () => formBox(options, actions) })
  const context = contextOf(modal, fields)
  context.dialog.addEventListener('keydown', event => {
    if (event.key === 'Enter' && !event.isComposing && isTextInput(event.target)) submit({})
  })
  return { modal, context }
}

interface FormActions {
  cancel(): void
  /** Closes the dialog if every field is valid. */
  submit(more: DialogValues): void
}

function formBox({ title, message, fields = [], ...texts }: DialogOptions, { cancel, submit }: FormActions) {
  const { cancelText, secondaryText, secondaryValue = 'secondary', confirmText } = texts
  const button = (kind: string, text: string, act: () => void) =>
    html`<button class="btn ${kind}" type="button" @click=${act}>${inUserLanguage(text)}</button>`
  return dialogBox({
    title: inUserLanguage(title ?? i18n.t('dialog.title', 'Dialog')),
    content: html`
      ${message ? html`<p class="dialog-message">${inUserLanguage(message)}</p>` : nothing}
      ${fields.map(fieldGroup)}
    `,
    buttons: html`
      ${button('btn-ghost', cancelText ?? i18n.t('dialog.cancel', 'Cancel'), cancel)}
      ${secondaryText ? button('', secondaryText, () => submit({ dialogAction: secondaryValue })) : nothing}
      ${button('btn-primary', confirmText ?? i18n.t('dialog.ok', 'OK'), () => submit({}))}
    `,
  })
}

function contextOf(modal: Modal<DialogValues>, fields: readonly DialogField[]): DialogContext {
  const overlay = modal.element
  const dialog = overlay.querySelector<HTMLElement>('.dialog') as HTMLElement
  const content = overlay.querySelector<HTMLElement>('.dialog-content') as HTMLElement
  return { overlay, dialog, content, formData: connectControls(content, fields), redraw: () => modal.redraw() }
}

function isTextInput(target: EventTarget | null): boolean {
  return target instanceof HTMLInputElement && target.type !== 'checkbox'
}
