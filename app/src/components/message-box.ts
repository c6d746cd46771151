import { html, nothing } from 'lit-html'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { dialogBox } from './dialog-box.ts'
import { showModal } from './modal.ts'

export interface MessageBox {
  /** Paragraphs are separated by blank lines. The first one is the title. */
  readonly text: string
  readonly confirmText?: string
  /** Without this text the box has no cancel button. */
  readonly cancelText?: string
}

/**
 * Asks a question above everything else, even above an open dialog. The browser's own `confirm` would stop the page,
 * and with it the running show. True when the user agrees.
 */
export async function showMessageBox({ text, confirmText, cancelText }: MessageBox): Promise<boolean> {
  const [title = '', ...paragraphs] = inUserLanguage(text).split('\n\n')
  const answer = await showModal<boolean>({
    closedBy: 'escape',
    content: box =>
      dialogBox({
        title,
        content: html`<p class="dialog-message">${paragraphs.join('\n\n')}</p>`,
        buttons: html`
          ${cancelText ? html`<button class="btn btn-ghost" type="button" @click=${() => box.close(false)}>${cancelText}</button>` : nothing}
          <button class="btn btn-primary" type="button" @click=${() => box.close(true)}>${confirmText ?? i18n.t('dialog.ok')}</button>
        `,
      }),
  })
  return answer === true
}
