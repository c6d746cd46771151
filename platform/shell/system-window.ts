import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { type WindowHandle, windowsCalls } from './windows-calls.ts'
import { presentAsLauncher } from './windows-taskbar.ts'

/** Operations that only the system's window manager can do. They have no effect where it doesn't support them. */
export interface SystemWindow {
  bringToFront(): Promise<void>
  setTopmost(topmost: boolean): Promise<void>
  setFlashing(flashing: boolean): Promise<void>
  /** Makes the taskbar show the browser's window as the launcher's own. */
  presentAsLauncher(): Promise<void>
  /** Owner window for native dialogs; 0 when there is none. */
  handle(): WindowHandle
}

export function systemWindow(processId: number): SystemWindow {
  return process.platform === 'win32' ? windowsWindow(processId) : linuxWindow(processId)
}

function windowsWindow(processId: number): SystemWindow {
  let found: WindowHandle | null = null
  const handle = () => {
    found ??= windowsCalls().findWindow(processId)
    return found ?? 0
  }
  const withWindow = async (act: (window: WindowHandle) => void) => {
    const window = handle()
    if (window) act(window)
  }
  return {
    bringToFront: () => withWindow(window => windowsCalls().bringToFront(window)),
    setTopmost: topmost => withWindow(window => windowsCalls().setTopmost(window, topmost)),
    setFlashing: flashing => withWindow(window => windowsCalls().setFlashing(window, flashing)),
    presentAsLauncher: () => withWindow(presentAsLauncher),
    handle,
  }
}

function linuxWindow(processId: number): SystemWindow {
  let found: WindowHandle | null = null
  const withWindow = async (action: '-a' | '-r', ...details: string[]) => {
    found ??= await findLinuxWindow(processId)
    if (found) await wmctrl('-i', action, String(found), ...details)
  }
  return {
    bringToFront: () => withWindow('-a'),
    setTopmost: topmost => withWindow('-r', '-b', `${topmost ? 'add' : 'remove'},above`),
    setFlashing: flashing => withWindow('-r', '-b', `${flashing ? 'add' : 'remove'},demands_attention`),
    presentAsLauncher: async () => {},
    handle: () => 0,
  }
}

/** Finds a window in the list of `wmctrl`. Each line has: window, desktop, process, computer, title. */
export async function findLinuxWindow(processId: number): Promise<WindowHandle | null> {
  const lines = (await wmctrl('-l', '-p')).split('\n').map(line => line.split(/\s+/))
  const [window] = lines.find(([, , process]) => process === String(processId)) ?? []
  return window ? Number(window) : null
}

/** Runs `wmctrl`, a small tool for X window managers. Without it, or without a display, the window stays as it is. */
async function wmctrl(...request: string[]): Promise<string> {
  try {
    return (await promisify(execFile)('wmctrl', request, { timeout: 2000 })).stdout
  } catch {
    return ''
  }
}
