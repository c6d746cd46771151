import { html, nothing, type TemplateResult } from 'lit-html'
import { Modal } from '../../../components/modal.ts'
import { i18n } from '../../../services/i18n.ts'
import type { ShortcutRecord } from '../shortcut-record.ts'
import * as WorkflowShortcutSupport from './shortcut-support.ts'

export interface ShortcutQuestion {
  readonly title: string
  readonly currentShortcut: ShortcutRecord | null
  readonly allowClear: boolean
}

export type ShortcutAnswer =
  | { readonly action: 'cancel' }
  | { readonly action: 'clear' }
  | { readonly action: 'save'; readonly shortcut: ShortcutRecord }

/** Takes every key but Escape for the combination, so that none of them can also press a button. */
export async function openDialog(question: ShortcutQuestion): Promise<ShortcutAnswer> {
  let pending = question.currentShortcut
  /** A modifier waits for the key that belongs to it. */
  let isHalf = false
  const dialog = new Modal<ShortcutAnswer>({
    layer: 'cp-dialog-overlay',
    content: modal => view(question, pending, isHalf, modal),
  })
  const listening = new AbortController()
  const listen = (event: KeyboardEvent) => {
    const pressed = WorkflowShortcutSupport.buildFromEvent(event)
    if (!pressed) return
    isHalf = WorkflowShortcutSupport.isPureModifier(pressed)
    if (isHalf) return dialog.redraw()
    event.preventDefault()
    event.stopPropagation()
    // The key that opened the dialog may still be held down
    if (event.repeat) return
    pending = { ...pressed, label: WorkflowShortcutSupport.label(pressed) }
    dialog.redraw()
  }
  document.addEventListener('keydown', listen, { capture: true, signal: listening.signal })
  const answer = await dialog.open()
  listening.abort()
  return answer ?? { action: 'cancel' }
}

function view(
  { title, allowClear }: ShortcutQuestion,
  pending: ShortcutRecord | null,
  isHalf: boolean,
  dialog: Modal<ShortcutAnswer>,
): TemplateResult {
  const save = () => pending && dialog.close({ action: 'save', shortcut: pending })
  return html`
    <div class="cp-dialog" tabindex="-1" data-wf-shortcut-dialog="1">
      <div class="cp-dialog-title">${title}</div>
      <p>${i18n.t('workflow.shortcutMessage')}</p>
      <div class="cp-key-capture">
        <span role="status">${i18n.t(isHalf ? 'workflow.shortcutHalf' : 'workflow.shortcutListening')}</span>
        <button type="button" class=${pending ? '' : 'is-empty'} aria-live="polite" @click=${focusBox}
        >${WorkflowShortcutSupport.label(pending) || i18n.t('workflow.pressShortcut')}</button>
      </div>
      <div class="cp-dialog-buttons">
        ${
          allowClear
            ? html`<button class="cp-dialog-btn btn-ghost cp-dialog-clear" type="button"
                @click=${() => dialog.close({ action: 'clear' })}>${i18n.t('workflow.clearShortcut')}</button>`
            : nothing
        }
        <button class="cp-dialog-btn cancel" type="button" @click=${() => dialog.close()}>${i18n.t('dialog.cancel')}</button>
        <button class="cp-dialog-btn primary" type="button" ?disabled=${!pending} @click=${save}>${i18n.t('dialog.save')}</button>
      </div>
    </div>
  `
}

function focusBox(event: MouseEvent): void {
  ;(event.currentTarget as HTMLElement).closest<HTMLElement>('.cp-dialog')?.focus()
}
