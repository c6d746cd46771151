import { SingleFlight } from '../../shared/async/single-flight.ts'
import type { Dialogs } from './types.ts'
import type { WindowHandle } from './windows-calls.ts'
import { windowsDialogs } from './windows-desk.ts'
import { zenityDialogs } from './zenity.ts'

/** Dialogs that are open when the signal comes count as cancelled. */
export function nativeDialogs(owner: () => WindowHandle, end: AbortSignal, log: (text: string) => void): Dialogs {
  return process.platform === 'win32' ? windowsDialogs(owner, end, log) : zenityDialogs(end, log)
}

const errorBox = new SingleFlight<void>()

/**
 * Works without a window or a browser. A process that ends must wait for it. While one box is open, further ones are
 * left out: an error that repeats would cover the screen.
 */
export function showErrorBox(title: string, message: string): Promise<void> {
  const dialogs = nativeDialogs(() => 0, new AbortController().signal, console.warn)
  const box = { kind: 'error', title, message, buttons: ['OK'], cancel: 0 } as const
  return errorBox.run(async () => {
    await dialogs.showMessage(box)
  })
}
