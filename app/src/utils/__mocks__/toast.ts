import { bridge } from '../../services/fake-bridge.ts'
import type { TakeBack } from '../message-corner.ts'
import type { ToastType } from '../toast.ts'

/**
 * For tests: what the user is told stands in the bridge's journal, between what was asked. `vi.mock('…/utils/toast.ts')`
 * puts it in place of the real messages.
 */
const tell = (type: ToastType) => (text: string) => {
  bridge.journal.push(`${type} ${text}`)
  shown.add(text)
}
const shown = new Set<string>()

export const showSuccess = tell('success')
export const showNoChange = tell('info')
export const showWarning = tell('warning')
export const showError = tell('error')
export const showToast = (text: string, type: ToastType = 'info') => tell(type)(text)

export function openToast(text: string, type: ToastType): TakeBack {
  tell(type)(text)
  return () => closeToasts(text)
}

export function showTask(say: () => string): TakeBack {
  return openToast(say(), 'warning')
}

export function closeToasts(which: string | ((text: string) => boolean)): void {
  const isMeant = typeof which === 'string' ? (text: string) => text === which : which
  for (const text of [...shown].filter(isMeant)) {
    shown.delete(text)
    bridge.journal.push(`taken back: ${text}`)
  }
}

/** From `quiet` to `loud`, something better tells what such messages would. */
export function tellElsewhere(): TakeBack {
  bridge.journal.push('quiet')
  return () => bridge.journal.push('loud')
}
