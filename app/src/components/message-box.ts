import { html, nothing } from 'lit-html'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { dialogBox } from './dialog-box.ts'
import { showModal } from './modal.ts'

export interface MessageBox {
  /** The first paragraph is the title. */
  readonly text: string
  readonly confirmText?: string
  /** Without it there is nothing to choose. */
  readonly cancelText?: string
}

/**
 * Asks above everything else, also above an open dialog. The browser's own boxes would stop the page, and with it
 * whatever runs on air. True when the user agrees.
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
