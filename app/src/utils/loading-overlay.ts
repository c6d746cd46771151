import { i18n } from '../services/i18n.ts'

let overlay: HTMLElement | undefined
let focused: Element | null = null

/** Covers the window during a long operation. Another call only changes the text, so that the spinner turns on. */
export function showLoading(message = i18n.t('common.loading', 'Loading...')): void {
  overlay ??= createOverlay()
  overlay.lastElementChild?.replaceChildren(message)
}

/** One call is enough, however often the overlay was shown. */
export function hideLoading(): void {
  overlay?.remove()
  overlay = undefined
  if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  focused = null
}

function createOverlay(): HTMLElement {
  const element = document.createElement('div')
  element.className = 'loading-overlay'
  element.role = 'status'
  const spinner = document.createElement('span')
  spinner.className = 'spinner'
  element.append(spinner, document.createElement('span'))
  focused = document.activeElement
  document.body.append(element)
  return element
}

Object.assign(globalThis, { showLoading, hideLoading })
