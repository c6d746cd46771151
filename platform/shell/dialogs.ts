import { SingleFlightByKey } from '../../shared/async/single-flight.ts'
import type { Dialogs } from './types.ts'
import type { WindowHandle } from './windows-calls.ts'
import { windowsDialogs } from './windows-dialogs.ts'
import { zenityDialogs } from './zenity.ts'

/** Dialogs that are open when `end` aborts count as cancelled. */
export function nativeDialogs(owner: () => WindowHandle, end: AbortSignal, log: (text: string) => void): Dialogs {
  return process.platform === 'win32' ? windowsDialogs(owner, end, log) : zenityDialogs(end, log)
}

const errorBoxes = new SingleFlightByKey<number | null>()

/**
 * Shows a message box that needs neither a window nor a browser. Wait for it before the process ends. While a box is
 * open, another call with the same text gets the same answer, so that a repeated error doesn't cover the screen.
 * Returns the index of the pressed button, the first when the box is closed, and null when the system can't show a box.
 */
export function showErrorBox(
  title: string,
  message: string,
  buttons: readonly string[] = ['OK'],
): Promise<number | null> {
  return errorBoxes.run(JSON.stringify([title, message, buttons]), async () => {
    const problems: string[] = []
    const dialogs = nativeDialogs(
      () => 0,
      new AbortController().signal,
      text => problems.push(text),
    )
    const pressed = await dialogs.showMessage({ kind: 'error', title, message, buttons, cancel: 0 })
    for (const problem of problems) console.warn(problem)
    return problems.length === 0 ? pressed : null
  })
}
