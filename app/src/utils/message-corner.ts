import { keepUsable } from '../components/modal-layers.ts'
import { Countdown } from './countdown.ts'

/** The corner of the window that belongs to messages. While somebody reads one, all unfold and wait. */

export interface Message {
  /** As it was given, in the language of the code or of the user. */
  readonly text: string
  readonly element: HTMLElement
  /** Again in the language of the user, as far as the program knows the text in others. */
  draw(): void
}

/** Takes a message back that is no longer true. */
export type TakeBack = () => void

/** How long a message takes to leave. */
const leavingMs = 300

interface Shown {
  readonly message: Message
  readonly countdown: Countdown | undefined
  readonly close: TakeBack
}

const shown = new Set<Shown>()
let corner: HTMLElement | undefined
/** What had the focus before the user came here with the keyboard. */
let focusBefore: EventTarget | null = null

/** `duration` in milliseconds; none for a message that stays until it is taken back, always in sight. */
export function putInCorner(message: Message, duration?: number): TakeBack {
  const { element } = message
  const close = () => {
    if (!shown.delete(entry)) return
    entry.countdown?.pause()
    element.classList.add('is-closing')
    if (element.contains(document.activeElement)) giveFocusOn(element)
    setTimeout(() => {
      element.remove()
      countOlder()
    }, leavingMs)
  }
  const entry: Shown = { message, close, countdown: duration ? new Countdown(duration, close) : undefined }
  shown.add(entry)

  corner ??= createCorner()
  const lasting = [...shown].find(other => other.countdown === undefined)
  corner.insertBefore(element, entry.countdown && lasting ? lasting.message.element : null)
  countOlder()
  keepUsable(corner)
  if (!corner.classList.contains('is-unfolded')) entry.countdown?.run()
  return close
}

/** Takes back what is no longer true: one message, or all that the test finds. */
export function closeToasts(which: string | ((text: string) => boolean)): void {
  const isMeant = typeof which === 'string' ? (text: string) => text === which : which
  for (const { message, close } of [...shown]) if (isMeant(message.text)) close()
}

let isToldElsewhere = (_text: string) => false

/** A better place tells what the test finds: such messages go, and no more come until the answer is called. */
export function tellElsewhere(which: (text: string) => boolean): TakeBack {
  closeToasts(which)
  isToldElsewhere = which
  return () => {
    isToldElsewhere = () => false
  }
}

export function isTold(text: string): boolean {
  return isToldElsewhere(text)
}

/** The newest two have a line each. The upper one tells how many came before it. */
function countOlder(): void {
  const toasts = [...(corner?.children ?? [])] as HTMLElement[]
  const older = Math.max(0, toasts.length - 2)
  for (const toast of toasts) delete toast.dataset.older
  const upper = toasts.at(-2)
  if (upper && older > 0) upper.dataset.older = String(older)
}

/** To the message beside it, or back to where the user came from. */
function giveFocusOn(element: HTMLElement): void {
  const staying = [...(corner?.children ?? [])].filter(other => other === element || !other.matches('.is-closing'))
  const place = staying.indexOf(element)
  const beside = staying[place + 1] ?? staying[place - 1]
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
