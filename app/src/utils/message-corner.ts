import { keepAboveLayers } from '../components/modal-layers.ts'
import { Countdown } from './countdown.ts'

/**
 * A message in the corner of the window. While the user points at a message or focuses it, all messages are expanded
 * and stay.
 */

export interface Message {
  /** The text as the caller gave it, which may not be in the user's language. */
  readonly text: string
  readonly element: HTMLElement
  /** Renders the message again after the language has changed. */
  draw(): void
}

/** Closes a message, such as one that is no longer true. */
export type CloseMessage = () => void

/** Milliseconds of the closing animation. */
const closingMs = 300

interface ShownMessage {
  readonly message: Message
  readonly countdown: Countdown | undefined
  readonly close: CloseMessage
}

const shown = new Set<ShownMessage>()
let corner: HTMLElement | undefined
/** The element that had the focus before the user moved it to a message. */
let focusBefore: EventTarget | null = null

/**
 * Shows a message for `duration` milliseconds. Without a duration it stays visible below all others until it is closed.
 */
export function putInCorner(message: Message, duration?: number): CloseMessage {
  const { element } = message
  const close = () => {
    if (!shown.delete(entry)) return
    entry.countdown?.pause()
    element.classList.add('is-closing')
    if (element.contains(document.activeElement)) moveFocusFrom(element)
    setTimeout(() => {
      element.remove()
      showOlderCount()
    }, closingMs)
  }
  const entry: ShownMessage = { message, close, countdown: duration ? new Countdown(duration, close) : undefined }
  shown.add(entry)

  corner ??= createCorner()
  const permanent = [...shown].find(other => other.countdown === undefined)
  corner.insertBefore(element, entry.countdown && permanent ? permanent.message.element : null)
  showOlderCount()
  keepAboveLayers(corner)
  if (!corner.classList.contains('is-unfolded')) entry.countdown?.run()
  return close
}

/** Closes the messages with this text, or all whose text passes the test. */
export function closeToasts(which: string | ((text: string) => boolean)): void {
  const isMeant = typeof which === 'string' ? (text: string) => text === which : which
  for (const { message, close } of [...shown]) if (isMeant(message.text)) close()
}

let isSuppressedText = (_text: string) => false

/**
 * Closes the messages whose text passes the test, and shows no more of them until the returned function is called. For
 * messages that a page already shows in a better way.
 */
export function suppressMessages(which: (text: string) => boolean): () => void {
  closeToasts(which)
  isSuppressedText = which
  return () => {
    isSuppressedText = () => false
  }
}

export function isSuppressed(text: string): boolean {
  return isSuppressedText(text)
}

/** Shows how many older messages there are on the upper one of the newest two. */
function showOlderCount(): void {
  const toasts = [...(corner?.children ?? [])] as HTMLElement[]
  const older = Math.max(0, toasts.length - 2)
  for (const toast of toasts) delete toast.dataset.older
  const upper = toasts.at(-2)
  if (upper && older > 0) upper.dataset.older = String(older)
}

/** Moves the focus from a closing message to the next one, or back to where it was before. */
function moveFocusFrom(element: HTMLElement): void {
  const staying = [...(corner?.children ?? [])].filter(other => other === element || !other.matches('.is-closing'))
  const position = staying.indexOf(element)
  const beside = staying[position + 1] ?? staying[position - 1]
  const next = beside ? (beside.querySelector('button') ?? beside) : focusBefore
  if (next instanceof HTMLElement) next.focus()
}

function createCorner(): HTMLElement {
  const element = document.createElement('div')
  element.className = 'toast-container'
  element.role = 'status'
  element.popover = 'manual'
  window.addEventListener('languageChanged', () => {
    for (const { message } of shown) message.draw()
  })
  element.addEventListener('focusin', ({ relatedTarget }) => {
    if (!element.contains(relatedTarget as Node | null)) focusBefore = relatedTarget
  })
  const readers = new Set<'pointer' | 'focus'>()
  const follow = (event: string, reader: 'pointer' | 'focus', isReading: boolean) =>
    element.addEventListener(event, () => {
      if (isReading) readers.add(reader)
      else readers.delete(reader)
      element.classList.toggle('is-unfolded', readers.size > 0)
      for (const { countdown } of shown) {
        if (readers.size > 0) countdown?.pause()
        else countdown?.run()
      }
    })
  follow('pointerenter', 'pointer', true)
  follow('pointerleave', 'pointer', false)
  follow('focusin', 'focus', true)
  follow('focusout', 'focus', false)
  return element
}
