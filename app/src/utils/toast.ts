import { html, nothing, render } from 'lit-html'
import { withSigns } from '../components/signs.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { isTold, type Message, putInCorner, type TakeBack } from './message-corner.ts'
import { raiseWindow } from './raise-window.ts'

export { closeToasts, tellElsewhere } from './message-corner.ts'

/** Callers may ask for a longer time, never for a shorter one. */
export const TOAST_MIN_DURATION_MS = Object.freeze({ success: 5000, info: 5000, warning: 15_000, error: 30_000 })

export type ToastType = keyof typeof TOAST_MIN_DURATION_MS

/** Shows a short message in the corner of the window and brings the window to the front. */
export function showToast(message: string, type: ToastType = 'info', duration?: number): void {
  openToast(message, type, duration)
}

/**
 * `stage`: viewers see something new. The lit card says so already, so one message follows all of it: "Switching model…"
 * becomes "Model switched", and a show that changes camera, background and items has one line.
 */
export function showSuccess(message: string, about?: 'stage'): void {
  tellQuietly(message, 'success', about)
}

/** What was asked for is so already, such as a stage without items that is to be cleared. That is no success. */
export function showNoChange(message: string, about?: 'stage'): void {
  tellQuietly(message, 'info', about)
}

/** This can wait: on air it must not take the keys from the game in front. */
function tellQuietly(message: string, type: ToastType, about?: 'stage'): void {
  if (about) takeBackStage()
  const takeBack = putToast(message, type)
  if (about) takeBackStage = takeBack
}

/** `stage`: it did not come as the last message had promised. */
export function showWarning(message: string, about?: 'stage'): void {
  if (about) takeBackStage()
  openToast(message, 'warning')
}

let takeBackStage: TakeBack = () => {}

export function showError(message: string): void {
  openToast(message, 'error')
}

/** As `showToast`. Call the answer when the message is no longer true. */
export function openToast(message: string, type: ToastType, duration?: number): TakeBack {
  if (isTold(message)) return () => {}
  if (type !== 'success') void raiseWindow()
  return putToast(message, type, duration)
}

function putToast(text: string, type: ToastType, duration?: number): TakeBack {
  const message = new ToastMessage(() => text, type)
  const { element } = message
  element.tabIndex = 0
  const close = putInCorner(message, Math.max(resolveToastDuration(type, duration), readingMs(element.textContent)))
  element.addEventListener('click', close)
  element.addEventListener('keydown', event => {
    if (['Enter', ' ', 'Escape'].includes(event.key)) close()
  })
  return close
}

/** Chinese and Japanese say more with each sign. */
export function readingMs(text: string): number {
  return Array.from(text, sign => (sign > '\u2e80' ? 120 : 50)).reduce((sum, each) => sum + each, 0)
}

interface Remedy {
  text(): string
  run(): unknown
}

/** Stays in sight until it is taken back: the user can do something about it. Both texts follow his language. */
export function showTask(say: () => string, remedy: Remedy): TakeBack {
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
    // A click must not take the focus from what the user types in
    this.element.addEventListener('mousedown', event => event.preventDefault())
    this.draw()
  }

  get text(): string {
    return this.#say()
  }

  draw(): void {
    const remedy = this.#remedy
    // Lines are rare in the corner
    const text = inUserLanguage(this.text).replace(/\n\s*\n/g, '\n')
    const button = remedy && html`<button class="link" type="button" @click=${remedy.run}>${remedy.text()}</button>`
    render(html`<span>${withSigns(text)}</span>${button ?? nothing}`, this.element)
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
