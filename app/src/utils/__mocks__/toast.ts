import { bridge } from '../../services/fake-bridge.ts'
import type { CloseMessage } from '../message-corner.ts'
import type { ToastType } from '../toast.ts'

/**
 * Replaces toasts in tests: each message is added to the journal of the fake bridge, between the requests. Use it with
 * `vi.mock('…/utils/toast.ts')`.
 */
const recordToast = (type: ToastType) => (text: string) => {
  bridge.journal.push(`${type} ${text}`)
  shown.add(text)
}
const shown = new Set<string>()

export const showSuccess = recordToast('success')
export const showNoChange = recordToast('info')
export const showWarning = recordToast('warning')
export const showError = recordToast('error')
export const showToast = (text: string, type: ToastType = 'info') => recordToast(type)(text)

export function openToast(text: string, type: ToastType): CloseMessage {
  recordToast(type)(text)
  return () => closeToasts(text)
}

export const showWork = (text: string) => openToast(text, 'success')

export const readingMs = () => 0

export function showTask(say: () => string): CloseMessage {
  return openToast(say(), 'warning')
}

export function closeToasts(which: string | ((text: string) => boolean)): void {
  const isMeant = typeof which === 'string' ? (text: string) => text === which : which
  for (const text of [...shown].filter(isMeant)) {
    shown.delete(text)
    bridge.journal.push(`taken back: ${text}`)
  }
}

/** Adds `quiet` to the journal, and `loud` when the messages are shown again. */
export function suppressMessages(): () => void {
  bridge.journal.push('quiet')
  return () => bridge.journal.push('loud')
}
