import { html, nothing, type TemplateResult } from 'lit-html'
import { type Modal, showModal } from '../../components/modal.ts'
import type { CPTabBase } from './tab-base.ts'

/** Whose words stand on the buttons. */
type Asker = Pick<CPTabBase, 't'>

/** The text without spaces around it, or undefined when the user backed out. */
export function showInputDialog(
  asker: Asker,
  title: string,
  message: string,
  defaultText = '',
): Promise<string | undefined> {
  const input = html`<input class="input cp-alias-input" type="text" maxlength="80" value=${defaultText}
    aria-label=${message} />`
  return askForText(asker, title, html`<p>${message}</p>${input}`)
}

export interface AliasQuestion {
  readonly title: string
  readonly subtitle?: string
  readonly defaultValue?: string
  readonly placeholder: string
  readonly maxLength?: number
}

/** The text without spaces around it, or undefined when the user backed out. */
export function showAliasDialog(asker: Asker, question: AliasQuestion): Promise<string | undefined> {
  const { title, subtitle, defaultValue = '', placeholder, maxLength = 50 } = question
  const input = html`
    <input class="input cp-alias-input" type="text" maxlength=${maxLength} value=${defaultValue}
      placeholder=${placeholder} aria-label=${placeholder} />
  `
  return askForText(asker, title, input, subtitle)
}

/** True when the user agrees. A button that destroys something is red; the message must say what will be lost. */
export async function showConfirmDialog(
  asker: Asker,
  title: string,
  message: string,
  confirmText: string,
  consequence: 'harmless' | 'destroys' = 'harmless',
): Promise<boolean> {
  const answer = await showModal<boolean>({
    layer: 'cp-dialog-overlay',
    content: dialog => html`
      <div class="cp-dialog" tabindex="-1" @keydown=${(event: KeyboardEvent) => agreeByEnter(event, dialog)}>
        <div class="cp-dialog-title">${title}</div>
        <p>${message}</p>
        <div class="cp-dialog-buttons">
          ${cancelButton(asker, dialog)}
          <button class="cp-dialog-btn primary ${consequence === 'destroys' ? 'btn-danger' : ''}" type="button"
            @click=${() => dialog.close(true)}>${confirmText}</button>
        </div>
      </div>
    `,
  })
  return answer === true
}

/** Buttons take it themselves. One that is held since before the question must not answer it. */
function agreeByEnter(event: KeyboardEvent, dialog: Pick<Modal<boolean>, 'close'>): void {
  if (event.key !== 'Enter' || event.repeat || event.target instanceof HTMLButtonElement) return
  event.preventDefault()
  dialog.close(true)
}

function askForText(asker: Asker, title: string, content: TemplateResult, subtitle = ''): Promise<string | undefined> {
  return showModal<string>({
    layer: 'cp-dialog-overlay',
    content: dialog => html`
      <form class="cp-dialog" @submit=${(event: SubmitEvent) => answerWithText(event, dialog)}>
        <header>
          <div class="cp-dialog-title">${title}</div>
          ${subtitle ? html`<div class="cp-dialog-subtitle">${subtitle}</div>` : nothing}
        </header>
        ${content}
        <div class="cp-dialog-buttons">
          ${cancelButton(asker, dialog)}
          <button class="cp-dialog-btn primary" type="submit">${asker.t('dialog.confirm')}</button>
        </div>
      </form>
    `,
  })
}

function answerWithText(event: SubmitEvent, dialog: Modal<string>): void {
  event.preventDefault()
  dialog.close((event.currentTarget as HTMLFormElement).querySelector('input')?.value.trim() ?? '')
}

function cancelButton(asker: Asker, dialog: Pick<Modal<never>, 'close'>): TemplateResult {
  return html`<button class="cp-dialog-btn cancel" type="button" @click=${() => dialog.close()}>${asker.t('dialog.cancel')}</button>`
}
