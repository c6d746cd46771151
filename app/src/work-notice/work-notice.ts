import './work-notice.css'
import { html, nothing, render } from 'lit-html'
import type { ExclusiveCommand } from '../../bridge/events.ts'
import { keepUsable, removeUsable } from '../components/modal-layers.ts'
import { i18n } from '../services/i18n.ts'
import { showError } from '../utils/toast.ts'

/** A launch of many encrypted models may well take this long. */
const PATIENCE_MS = 45_000

const notice = document.createElement('div')
notice.className = 'work-notice'
notice.role = 'status'
notice.popover = 'manual'
let waiting: ReturnType<typeof setTimeout> | undefined
let shown: ExclusiveCommand | null = null

/** One piece of work has VTube Studio to itself, and everything else waits. If it hangs, the user can end it. */
launcher.onExclusiveCommand(command => {
  clearTimeout(waiting)
  show(null)
  if (command) waiting = setTimeout(() => show(command), command.startedAt + PATIENCE_MS - Date.now())
})

window.addEventListener('languageChanged', () => show(shown))

function show(command: ExclusiveCommand | null): void {
  shown = command
  // What waits for it may well cover the page
  if (command) keepUsable(notice)
  else removeUsable(notice)
  render(
    command
      ? html`
          <span>${i18n.t('work.takesLong')}</span>
          <button class="btn btn-sm" type="button" @click=${() => end(command)}>${i18n.t('work.end')}</button>
        `
      : nothing,
    notice,
  )
}

async function end({ id }: ExclusiveCommand): Promise<void> {
  const answer = await launcher.endExclusiveCommand(id)
  if (!answer.success) showError(answer.error || i18n.t('work.cannotEnd'))
}
