import { html, nothing, render } from 'lit-html'
import { withSigns } from '../components/signs.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { putInCorner, type TakeBack } from './message-corner.ts'
import { raiseWindow } from './raise-window.ts'

export { closeToasts } from './message-corner.ts'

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
  if (about) takeBackStage()
  const takeBack = openToast(message, 'success')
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
  const element = drawToast(message, type)
  element.title = i18n.t('toast.clickToClose', 'Click to close')
  element.tabIndex = 0
  const close = putInCorner({ text: message, element, duration: resolveToastDuration(type, duration) })
  element.addEventListener('click', close)
  element.addEventListener('keydown', event => {
    if (['Enter', ' ', 'Escape'].includes(event.key)) close()
  })
  // Good news can wait: on air it must not take the keys from the game in front
  if (type !== 'success') void raiseWindow()
  return close
}

interface Remedy {
  readonly text: string
  run(): unknown
}

/** Stays in sight until it is taken back: the user can do something about it. */
export function showTask(message: string, remedy: Remedy): TakeBack {
  return putInCorner({ text: message, element: drawToast(message, 'warning', remedy) })
}

function drawToast(message: string, type: ToastType, remedy?: Remedy): HTMLElement {
  const element = document.createElement('div')
  element.className = `toast toast-${type}`
  // Lines are rare in the corner
  const text = inUserLanguage(message).replace(/\n\s*\n/g, '\n')
  const button = remedy && html`<button class="link" type="button" @click=${remedy.run}>${remedy.text}</button>`
  render(html`<span>${withSigns(text)}</span>${button ?? nothing}`, element)
  if (type === 'error') element.role = 'alert'
  // A click must not take the focus from what the user types in
  element.addEventListener('mousedown', event => event.preventDefault())
  return element
}

export function resolveToastDuration(type?: string, requestedDuration?: unknown): number {
  const kind = String(type || 'info').toLowerCase()
  const minimum = Object.hasOwn(TOAST_MIN_DURATION_MS, kind)
    ? TOAST_MIN_DURATION_MS[kind as ToastType]
    : TOAST_MIN_DURATION_MS.info
  const requested = Number(requestedDuration)
  return Number.isFinite(requested) ? Math.max(requested, minimum) : minimum
}

Object.assign(globalThis, {
  TOAST_MIN_DURATION_MS,
  resolveToastDuration,
  showToast,
  showSuccess,
  showWarning,
  showError,
})
