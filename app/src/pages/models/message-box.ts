import { html, nothing, render } from 'lit-html'
import { dialogBox } from '../../components/dialog-box.ts'
import { i18n } from '../../services/i18n.ts'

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
export function showMessageBox({ text, confirmText, cancelText }: MessageBox): Promise<boolean> {
  const [title = '', ...paragraphs] = text.split('\n\n')
  const overlay = document.createElement('div')
  overlay.className = 'dialog-overlay active'
  const focused = document.activeElement
  const listening = new AbortController()

  return new Promise(resolve => {
    const answer = (agreed: boolean) => {
      listening.abort()
      overlay.remove()
      if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
      resolve(agreed)
    }
    const content = html`<p class="dialog-message">${paragraphs.join('\n\n')}</p>`
    const buttons = html`
      ${cancelText ? html`<button class="btn btn-ghost" type="button" @click=${() => answer(false)}>${cancelText}</button>` : nothing}
      <button class="btn btn-primary" type="button" @click=${() => answer(true)}>${confirmText ?? i18n.t('dialog.ok')}</button>
    `
    render(dialogBox({ title, content, buttons }), overlay)
    document.body.append(overlay)
    overlay.querySelector<HTMLElement>('.dialog')?.focus()

    // Before the dialog below can take the key
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing) return
      event.preventDefault()
      event.stopImmediatePropagation()
      answer(false)
    }
    window.addEventListener('keydown', onKey, { capture: true, signal: listening.signal })
  })
}
