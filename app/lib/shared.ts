import path from 'node:path'
import { isSea } from 'node:sea'
import type { Shell, ShellWindow } from '../../platform/shell/types.ts'
import { DEFAULT_VIRTUAL_DRIVE } from '../../shared/virtual-drive.ts'
import type { LauncherEvents } from '../bridge/events.ts'
import { eventText } from '../bridge/host.ts'
import type { DebugLogger } from '../debug-logger.ts'

export { DEFAULT_VIRTUAL_DRIVE, normalizeVirtualDrive } from '../../shared/virtual-drive.ts'

/** State that the modules of the main process share. There is one record, changed in place. */
export interface MainState {
  shell: Shell | null
  /** Stays set after the window has closed; test `destroyed` before use. */
  mainWindow: ShellWindow | null
  /** Changed by `changeVtsFolder` alone. */
  readonly currentVtsRoot: string | null
  logger: DebugLogger | null
  isQuitting: boolean
  isUpdating: boolean
  stopModelOnLauncherExit: boolean
  runtimeWatchdogStarted: boolean
  launcherSettings: { plainTextureFiles: boolean; virtualDrive: string }
}

export const state: MainState = {
  shell: null,
  mainWindow: null,
  currentVtsRoot: null,
  logger: null,
  isQuitting: false,
  isUpdating: false,
  stopModelOnLauncherExit: false,
  runtimeWatchdogStarted: false,
  launcherSettings: { plainTextureFiles: true, virtualDrive: DEFAULT_VIRTUAL_DRIVE },
}

export const isPackaged = isSea()

const sourceTree = path.join(import.meta.dirname ?? '', '..', '..')
const resources = path.join(path.dirname(process.execPath), 'resources')

/** Paths of the backend program and of the working folder of its processes. */
export const CONFIG = isPackaged
  ? {
      pythonBackend: path.join(resources, 'backend', 'backend.exe'),
      pythonWorkDir: resources,
      useExeBackend: true,
      isOwnBackend: true,
    }
  : {
      pythonBackend: process.env.LAUNCHER_BACKEND || path.join(sourceTree, 'backend', 'main.ts'),
      pythonWorkDir: sourceTree,
      useExeBackend: false,
      isOwnBackend: !process.env.LAUNCHER_BACKEND,
    }

/** Returns the debug log, or the console while there is none. */
export function log(): Pick<DebugLogger, 'info' | 'warn' | 'error'> {
  // biome-ignore lint/style/noRestrictedGlobals: used only while there is no log
  return state.logger ?? console
}

/** Sends an event to the page. The event is dropped when there is no page. */
export function sendToPage<Name extends keyof LauncherEvents>(event: Name, data: LauncherEvents[Name]): void {
  const window = state.mainWindow
  if (!window || window.destroyed) return
  try {
    window.post(eventText(event, data))
  } catch {
    // a page that is closing may miss its last events
  }
}
