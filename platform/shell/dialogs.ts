import { SingleFlight } from '../../shared/async/single-flight.ts'
import type { Dialogs } from './types.ts'
import type { WindowHandle } from './windows-calls.ts'
import { windowsDialogs } from './windows-desk.ts'
import { zenityDialogs } from './zenity.ts'

/** Dialogs that are open when the signal comes count as cancelled. */
export function nativeDialogs(owner: () => WindowHandle, end: AbortSignal, log: (text: string) => void): Dialogs {
  return process.platform === 'win32' ? windowsDialogs(owner, end, log) : zenityDialogs(end, log)
}

const errorBox = new SingleFlight<number | null>()

/**
 * Works without a window or a browser. A process that ends must wait for it. While one box is open, further ones are
 * left out: an error that repeats would cover the screen. Gives the index of the pressed button, the first when it is
 * closed, and null when the system shows no box.
 */
export function showErrorBox(
  title: string,
  message: string,
  buttons: readonly string[] = ['OK'],
): Promise<number | null> {
  return errorBox.run(async () => {
    const troubles: string[] = []
    const dialogs = nativeDialogs(
      () => 0,
      new AbortController().signal,
      text => troubles.push(text),
    )
    const pressed = await dialogs.showMessage({ kind: 'error', title, message, buttons, cancel: 0 })
    for (const trouble of troubles) console.warn(trouble)
    return troubles.length === 0 ? pressed : null
  })
}
