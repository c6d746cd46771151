import { html, render } from 'lit-html'
import { keepUsable } from '../components/modal-layers.ts'
import { withSigns } from '../components/signs.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { Countdown } from './countdown.ts'
import { raiseWindow } from './raise-window.ts'

/** Callers may ask for a longer time, never for a shorter one. */
export const TOAST_MIN_DURATION_MS = Object.freeze({ success: 5000, info: 5000, warning: 15_000, error: 30_000 })

export type ToastType = keyof typeof TOAST_MIN_DURATION_MS

/** How long the toast takes to leave. */
const LEAVING_MS = 300

let container: HTMLElement | undefined

/** Shows a short message in the corner of the window and brings the window to the front. */
export function showToast(message: string, type: ToastType = 'info', duration?: number): void {
  const toast = document.createElement('div')
  toast.className = `toast toast-${type}`
  render(html`<span>${withSigns(inUserLanguage(message))}</span>`, toast)
  toast.title = i18n.t('toast.clickToClose', 'Click to close')
  toast.tabIndex = 0
  if (type === 'error') toast.role = 'alert'

  const countdown = new Countdown(resolveToastDuration(type, duration), close)
  let closed = false
  function close() {
    if (closed) return
    closed = true
    countdown.pause()
    toast.classList.add('is-closing')
    setTimeout(() => toast.remove(), LEAVING_MS)
  }

  toast.addEventListener('click', close)
  toast.addEventListener('keydown', event => {
    if (['Enter', ' ', 'Escape'].includes(event.key)) close()
  })
  // A click must not take the focus from what the user types in
  toast.addEventListener('mousedown', event => event.preventDefault())
  for (const event of ['pointerenter', 'focus']) toast.addEventListener(event, () => countdown.pause())
  for (const event of ['pointerleave', 'blur']) {
    toast.addEventListener(event, () => {
      if (!closed) countdown.run()
    })
  }

  container ??= createContainer()
  container.append(toast)
  keepUsable(container)
  // Not under the pointer of somebody who is about to click one
  if (!container.matches(':hover')) container.scrollTop = container.scrollHeight
  countdown.run()
  // Good news can wait: on air it must not take the keys from the game in front
  if (type !== 'success') void raiseWindow()
}

export function showSuccess(message: string): void {
  showToast(message, 'success')
}

export function showWarning(message: string): void {
  showToast(message, 'warning')
}

export function showError(message: string): void {
  showToast(message, 'error')
}

/** Takes back a message that is no longer true. */
export function closeToasts(message: string): void {
  for (const toast of container?.querySelectorAll<HTMLElement>('.toast') ?? []) {
    if (toast.textContent === message) toast.click()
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

function createContainer(): HTMLElement {
  const element = document.createElement('div')
  element.className = 'toast-container'
  element.role = 'status'
  element.popover = 'manual'
  return element
}

Object.assign(globalThis, {
  TOAST_MIN_DURATION_MS,
  resolveToastDuration,
  showToast,
  showSuccess,
  showWarning,
  showError,
})
