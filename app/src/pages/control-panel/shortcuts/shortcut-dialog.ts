import { html } from 'lit-html'
import { i18n } from '../../../services/i18n.ts'
import type { ShortcutRecord } from '../shortcut-record.ts'
import { askForKeyPress, type KeyDialogState, type KeyRecorder, usedByText } from './key-dialog.ts'
import * as WorkflowShortcutSupport from './shortcut-support.ts'

export interface ShortcutQuestion {
  readonly title: string
  readonly currentShortcut: ShortcutRecord | null
  readonly allowClear: boolean
  /** Returns the names of the cards or workflows that already have this shortcut. */
  readonly usedBy?: (shortcut: ShortcutRecord) => readonly string[]
}

export type ShortcutAnswer =
  | { readonly action: 'cancel' }
  | { readonly action: 'clear' }
  | { readonly action: 'save'; readonly shortcut: ShortcutRecord }

/** Asks for a shortcut that works while the launcher has the focus. Escape cancels; all other keys can be recorded. */
export async function openDialog(question: ShortcutQuestion): Promise<ShortcutAnswer> {
  return (await askForKeyPress(new ShortcutRecorder(question), 'any')) ?? { action: 'cancel' }
}

class ShortcutRecorder implements KeyRecorder<ShortcutAnswer> {
  readonly #question: ShortcutQuestion
  #recorded: ShortcutRecord | null
  /** True while only a modifier such as Ctrl is pressed. */
  #isHalf = false

  constructor(question: ShortcutQuestion) {
    this.#question = question
    this.#recorded = question.currentShortcut
  }

  press(event: KeyboardEvent): boolean {
    const pressed = WorkflowShortcutSupport.buildFromEvent(event)
    if (!pressed || event.key === 'Escape') return false
    this.#isHalf = WorkflowShortcutSupport.isPureModifier(pressed)
    if (this.#isHalf) return false
    // The key that opened the dialog may still be pressed
    if (!event.repeat) this.#recorded = { ...pressed, label: WorkflowShortcutSupport.label(pressed) }
    return true
  }

  release(): void {
    this.#isHalf = false
  }

  state(): KeyDialogState<ShortcutAnswer> {
    const { title, allowClear, usedBy } = this.#question
    const shortcut = this.#recorded
    return {
      title,
      message: i18n.t('workflow.shortcutMessage'),
      caption: i18n.t(this.#isHalf ? 'workflow.shortcutHalf' : 'workflow.shortcutListening'),
      keys: html`
        <button type="button" class=${shortcut ? '' : 'is-empty'} aria-live="polite" @click=${focusDialog}
        >${WorkflowShortcutSupport.label(shortcut) || i18n.t('workflow.pressShortcut')}</button>
      `,
      warning: usedByText((shortcut && usedBy?.(shortcut)) || []),
      clear: allowClear ? { action: 'clear' } : null,
      confirm: i18n.t('dialog.save'),
      answer: shortcut && { action: 'save', shortcut },
    }
  }
}

function focusDialog(event: MouseEvent): void {
  ;(event.currentTarget as HTMLElement).closest<HTMLElement>('.cp-dialog')?.focus()
}
