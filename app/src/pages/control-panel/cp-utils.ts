import { html, nothing, type TemplateResult } from 'lit-html'
import { type Modal, showModal } from '../../components/modal.ts'
import type { CPTabBase } from './tab-base.ts'

/** Translates the texts of the buttons. */
type Translator = Pick<CPTabBase, 't'>

/** Asks for a text. Returns it trimmed, or undefined if the user cancelled. */
export function showInputDialog(
  translator: Translator,
  title: string,
  message: string,
  defaultText = '',
): Promise<string | undefined> {
  const input = html`<input class="input cp-alias-input" type="text" maxlength="80" value=${defaultText}
    aria-label=${message} />`
  return askForText(translator, title, html`<p>${message}</p>${input}`)
}

export interface AliasQuestion {
  readonly title: string
  readonly subtitle?: string
  readonly defaultValue?: string
  readonly placeholder: string
  readonly maxLength?: number
}

/** Asks for a text. Returns it trimmed, or undefined if the user cancelled. */
export function showAliasDialog(translator: Translator, question: AliasQuestion): Promise<string | undefined> {
  const { title, subtitle, defaultValue = '', placeholder, maxLength = 50 } = question
  const input = html`
    <input class="input cp-alias-input" type="text" maxlength=${maxLength} value=${defaultValue}
      placeholder=${placeholder} aria-label=${placeholder} />
  `
  return askForText(translator, title, input, subtitle)
}

/**
 * Asks for confirmation. The button says "Confirm" if `confirmText` is empty. `destroys` makes it red; the message must
 * then say what will be lost.
 */
export async function showConfirmDialog(
  translator: Translator,
  title: string,
  message: string,
  confirmText = '',
  consequence: 'harmless' | 'destroys' = 'harmless',
): Promise<boolean> {
  const answer = await showModal<boolean>({
    layer: 'cp-dialog-overlay',
    content: dialog => html`
      <div class="cp-dialog" tabindex="-1" @keydown=${(event: KeyboardEvent) => confirmByEnter(event, dialog)}>
        <div class="cp-dialog-title">${title}</div>
        <p>${message}</p>
        <div class="cp-dialog-buttons">
          ${cancelButton(translator, dialog)}
          <button class="cp-dialog-btn primary ${consequence === 'destroys' ? 'btn-danger' : ''}" type="button"
            @click=${() => dialog.close(true)}>${confirmText || translator.t('dialog.confirm')}</button>
        </div>
      </div>
    `,
  })
  return answer === true
}

/**
 * Confirms on Enter, unless a button is focused. Ignores repeats of a key that was pressed before the dialog opened.
 */
function confirmByEnter(event: KeyboardEvent, dialog: Pick<Modal<boolean>, 'close'>): void {
  if (event.key !== 'Enter' || event.repeat || event.target instanceof HTMLButtonElement) return
  event.preventDefault()
  dialog.close(true)
}

function askForText(
  translator: Translator,
  title: string,
  content: TemplateResult,
  subtitle = '',
): Promise<string | undefined> {
  return showModal<string>({
    layer: 'cp-dialog-overlay',
    content: dialog => html`
      <form class="cp-dialog" @submit=${(event: SubmitEvent) => submitText(event, dialog)}>
        <header>
          <div class="cp-dialog-title">${title}</div>
          ${subtitle ? html`<div class="cp-dialog-subtitle">${subtitle}</div>` : nothing}
        </header>
        ${content}
        <div class="cp-dialog-buttons">
          ${cancelButton(translator, dialog)}
          <button class="cp-dialog-btn primary" type="submit">${translator.t('dialog.confirm')}</button>
        </div>
      </form>
    `,
  })
}

function submitText(event: SubmitEvent, dialog: Modal<string>): void {
  event.preventDefault()
  dialog.close((event.currentTarget as HTMLFormElement).querySelector('input')?.value.trim() ?? '')
}

function cancelButton(translator: Translator, dialog: Pick<Modal<never>, 'close'>): TemplateResult {
  return html`<button class="cp-dialog-btn cancel" type="button" @click=${() => dialog.close()}>${translator.t('dialog.cancel')}</button>`
}
