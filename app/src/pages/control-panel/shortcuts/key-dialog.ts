import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { Modal } from '../../../components/modal.ts'
import { i18n } from '../../../services/i18n.ts'

/** Records the keys for a dialog, and provides its texts. */
export interface KeyRecorder<Answer> {
  /** Returns false if the dialog's own buttons should handle the key. */
  press(event: KeyboardEvent): boolean
  /** Called when a key is released, so the combination is complete. */
  release(): void
  /** `redraw` updates the dialog after a click on a recorded key. */
  state(redraw: () => void): KeyDialogState<Answer>
}

export interface KeyDialogState<Answer> {
  readonly title: string
  readonly subtitle?: string
  readonly message?: string
  /** Text above the recorded keys, such as "Listening". */
  readonly caption: string
  readonly keys: TemplateResult
  /** Replaces the hint unless it is empty. */
  readonly warning: string
  readonly hint?: string
  /** Answer of the "Clear" button. Null hides the button. */
  readonly clear: Answer | null
  readonly confirm: string
  /** Answer of the `confirm` button. Null disables the button. */
  readonly answer: Answer | null
}

/**
 * Asks the user to press keys. Returns undefined if they cancel. The dialog handles keys before the rest of the page
 * does, so that recording can't press a button or start a show. Use `closedBy: 'click'` if Escape can be recorded.
 */
export async function askForKeyPress<Answer>(
  recorder: KeyRecorder<Answer>,
  closedBy: 'any' | 'click',
): Promise<Answer | undefined> {
  const modal = new Modal<Answer>({
    layer: 'cp-dialog-overlay',
    closedBy,
    content: box =>
      view(
        recorder.state(() => box.redraw()),
        box,
      ),
  })
  let latest: KeyboardEvent | null = null
  const handleRelease = () => {
    recorder.release()
    modal.redraw()
  }
  const handleKeydown = (event: KeyboardEvent) => {
    if (latest && !isPressed(latest, event)) recorder.release()
    latest = event
    if (recorder.press(event)) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    modal.redraw()
  }
  const listening = new AbortController()
  const { signal } = listening
  window.addEventListener('keydown', handleKeydown, { capture: true, signal })
  window.addEventListener('keyup', handleRelease, { capture: true, signal })
  window.addEventListener('blur', handleRelease, { signal })
  const answer = await modal.open()
  listening.abort()
  return answer
}

/**
 * Returns false if the key was released while another program had the focus, so that its key-up event is missing. A
 * pressed key repeats, and later events name the pressed modifiers.
 */
function isPressed({ code, timeStamp }: KeyboardEvent, now: KeyboardEvent): boolean {
  const modifier = /^(Shift|Control|Alt)/.exec(code)?.[0]
  if (!modifier) return now.timeStamp - timeStamp < 1500
  return now.getModifierState(modifier) || (code === 'AltRight' && now.getModifierState('AltGraph'))
}

function view<Answer>(state: KeyDialogState<Answer>, modal: Modal<Answer>): TemplateResult {
  const { title, subtitle, message, caption, keys, warning, hint, clear, confirm, answer } = state
  return html`
    <div class="cp-dialog" tabindex="-1" data-wf-shortcut-dialog="1">
      <header>
        <div class="cp-dialog-title">${title}</div>
        ${subtitle ? html`<div class="cp-dialog-subtitle">${subtitle}</div>` : nothing}
      </header>
      ${message ? html`<p>${message}</p>` : nothing}
      <div class="cp-key-capture"><span role="status">${caption}</span>${keys}</div>
      ${
        warning
          ? html`<span class="check-hint" data-kind="soft" role="status">${icon('triangle-alert')}${warning}</span>`
          : html`<span class="field-hint">${hint}</span>`
      }
      <div class="cp-dialog-buttons">
        ${
          clear === null
            ? nothing
            : html`<button class="cp-dialog-btn btn-ghost cp-dialog-clear" type="button"
                @click=${() => modal.close(clear)}>${i18n.t('workflow.clearShortcut')}</button>`
        }
        <button class="cp-dialog-btn cancel" type="button" @click=${() => modal.close()}>${i18n.t('dialog.cancel')}</button>
        <button class="cp-dialog-btn primary" type="button" ?disabled=${answer === null}
          @click=${() => answer !== null && modal.close(answer)}>${confirm}</button>
      </div>
    </div>
  `
}

/** Names the cards, workflows or expressions that already have the recorded keys. */
export function usedByText(names: readonly string[]): string {
  return names.length === 0 ? '' : i18n.t('workflow.shortcutUsedBy', { names: names.join(', ') })
}
