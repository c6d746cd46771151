import type { Change } from '../../shared/record-changes.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import type { Result } from '../../shared/results.ts'
import { oneRecord, positional, synchronous } from './request.ts'

export interface VirtualDriveAnswer extends Result {
  readonly mount?: string
  readonly unchanged?: true
  readonly registrySynced?: boolean
  readonly rollbackFailed?: boolean
}

export interface RuntimeAutostartRequest {
  readonly enabled?: boolean
  readonly vtsPath?: string
  readonly global_edition?: boolean
  readonly plainTextureFiles?: boolean
  readonly updateApiUrl?: string
  readonly edition?: string
  readonly updateToken?: string
}

export interface RuntimeAutostartAnswer extends Result {
  /** Absent when nothing was asked of the system. */
  readonly enabled?: boolean
  readonly command?: string | null
}

export const systemRequests = {
  getVirtualDrive: positional<[], VirtualDriveAnswer>(),
  setVirtualDrive: positional<[driveLetter: string], VirtualDriveAnswer>(),
  checkDriveExists: positional<[driveLetter: string], { readonly exists: boolean }>(),
  setTopmost: positional<[topmost: boolean], Result>(),
  flashWindow: positional<[], Result>(),
  focusInputWindow: positional<[], Result>(),
  getLogPath: positional<[], string | null>(),
  /** Null when nothing is stored under the key. */
  readSharedStateSync: synchronous<[key: string], unknown>(),
  /** The settings that stand under names of their own. Fails while another program holds the file. */
  readSettingsSync: synchronous<[], UnknownRecord>(),
  /** Brings a warning for the user when the settings file was damaged. */
  checkSettings: positional<[], Result>(),
  writeSharedStateSync: synchronous<[key: string, value: unknown], Result>(),
  /**
   * Changes inside the stored records; each path begins with the key. Succeeds when all that was ever asked for is on
   * disk; what is not is kept, and the next request tries again, also one without changes.
   */
  changeSharedState: positional<[changes: readonly Change[]], Result>(),
  /** For the page's first moment, when the settings name no letter. */
  readVirtualDriveSync: synchronous<[], string>(),
  getAppVersion: positional<[], string>(),
  /** Navigation and the check for updates work from now on. */
  reportPageStart: positional<[], Result>(),
  setStopModelOnLauncherExit: positional<[value: boolean], Result>(),
  /** Earlier name of the same setting. */
  setCloseVtsOnExit: positional<[value: boolean], Result>(),
  /** Obsolete; accepted and ignored. */
  setKeepVtsModelLoadedOnExit: positional<[value: boolean], Result>(),
  setPlainTextureFiles: positional<[value: boolean], Result>(),
  setRuntimeAutostart: oneRecord<RuntimeAutostartRequest, RuntimeAutostartAnswer>(),
  getRuntimeAutostart: positional<[], RuntimeAutostartAnswer>(),
  openExternal: positional<[url: string], Result>(),
  /** Where the file lies that the user has put into a file input of the page; empty without one, or without a place. */
  chosenFilePath: positional<[selector: string], string>(),
  /** Ends the command of the event `exclusive-command`; its caller then hears `cancelled`. */
  endExclusiveCommand: positional<[id: number], Result>(),
}
