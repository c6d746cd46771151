import { html, nothing, render } from 'lit-html'
import { emojiToIcons } from '../components/emoji-icons.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { type CloseMessage, isSuppressed, type Message, putInCorner } from './message-corner.ts'
import { raiseWindow } from './raise-window.ts'

export { closeToasts, suppressMessages } from './message-corner.ts'

/** Milliseconds. Callers can ask for a longer time, not for a shorter one. */
export const TOAST_MIN_DURATION_MS = Object.freeze({ success: 5000, info: 5000, warning: 15_000, error: 30_000 })

export type ToastType = keyof typeof TOAST_MIN_DURATION_MS

/** Shows a message in the corner of the window. Brings the window to the front unless it is a success. */
export function showToast(message: string, type: ToastType = 'info', duration?: number): void {
  openToast(message, type, duration)
}

/**
 * Shows a success. With `stage`, the message is about what viewers see and replaces the last one of that kind:
 * "Switching model…" becomes "Model switched", and a show that changes several things leaves one message.
 */
export function showSuccess(message: string, about?: 'stage'): void {
  showQuietly(message, 'success', about)
}

/** Says what is under way. Call the returned function at its end, unless another message about the stage follows. */
export function showWork(message: string, about?: 'stage'): CloseMessage {
  return showQuietly(message, 'success', about, true)
}

/** Says that there was nothing to do, such as when the user removes all items and there are none. */
export function showNoChange(message: string, about?: 'stage'): void {
  showQuietly(message, 'info', about)
}

/** Shows a message without bringing the window to the front, since a game in front would lose the keyboard. */
function showQuietly(message: string, type: ToastType, about?: 'stage', isWorking = false): CloseMessage {
  if (about) closeStageMessage()
  const closeMessage = putToast(message, type, undefined, isWorking)
  if (about) closeStageMessage = closeMessage
  return closeMessage
}

/** Shows a warning. With `stage`, it replaces the last message about what viewers see, which was wrong. */
export function showWarning(message: string, about?: 'stage'): void {
  if (about) closeStageMessage()
  openToast(message, 'warning')
}

let closeStageMessage: CloseMessage = () => {}

export function showError(message: string): void {
  openToast(message, 'error')
}

/** Like `showToast`. Call the returned function when the message is no longer true. */
export function openToast(message: string, type: ToastType, duration?: number): CloseMessage {
  if (isSuppressed(message)) return () => {}
  if (type !== 'success') void raiseWindow()
  return putToast(message, type, duration)
}

function putToast(text: string, type: ToastType, duration?: number, isWorking = false): CloseMessage {
  const message = new ToastMessage(() => text, type)
  const { element } = message
  element.classList.toggle('is-working', isWorking)
  element.tabIndex = 0
  const close = putInCorner(message, Math.max(resolveToastDuration(type, duration), readingMs(element.textContent)))
  element.addEventListener('click', close)
  element.addEventListener('keydown', event => {
    if (['Enter', ' ', 'Escape'].includes(event.key)) close()
  })
  return close
}

/** Returns the milliseconds that reading a text takes. A Chinese or Japanese character says more than a letter. */
export function readingMs(text: string): number {
  return Array.from(text, character => (character > '\u2e80' ? 120 : 50)).reduce(
    (sum, milliseconds) => sum + milliseconds,
    0,
  )
}

interface Remedy {
  text(): string
  run(): unknown
}

/**
 * Shows a warning with a button that solves the problem. It stays until it is closed, and both texts follow the user's
 * language.
 */
export function showTask(say: () => string, remedy: Remedy): CloseMessage {
  return putInCorner(new ToastMessage(say, 'warning', remedy))
}

class ToastMessage implements Message {
  readonly element = document.createElement('div')
  readonly #say: () => string
  readonly #remedy: Remedy | undefined

  constructor(say: () => string, type: ToastType, remedy?: Remedy) {
    this.#say = say
    this.#remedy = remedy
    this.element.className = `toast toast-${type}`
    if (type === 'error') this.element.role = 'alert'
    // A click must not take the focus from the field in which the user types
    this.element.addEventListener('mousedown', event => event.preventDefault())
    this.draw()
  }

  get text(): string {
    return this.#say()
  }

  draw(): void {
    const remedy = this.#remedy
    // The corner has little space, so blank lines are removed
    const text = inUserLanguage(this.text).replace(/\n\s*\n/g, '\n')
    const button = remedy && html`<button class="link" type="button" @click=${remedy.run}>${remedy.text()}</button>`
    render(html`<span>${emojiToIcons(text)}</span>${button ?? nothing}`, this.element)
    this.element.title = remedy ? '' : i18n.t('toast.clickToClose', 'Click to close')
  }
}

export function resolveToastDuration(type?: string, requestedDuration?: unknown): number {
  const kind = String(type || 'info').toLowerCase()
  const minimum = Object.hasOwn(TOAST_MIN_DURATION_MS, kind)
    ? TOAST_MIN_DURATION_MS[kind as ToastType]
    : TOAST_MIN_DURATION_MS.info
  const requested = Number(requestedDuration)
  return Number.isFinite(requested) ? Math.max(requested, minimum) : minimum
}
