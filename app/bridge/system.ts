import type { Change } from '../../shared/record-changes.ts'
import type { RecordPortion } from '../../shared/record-portions.ts'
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
  /** Only refreshes an entry that is on. Doesn't turn it on again if the user has switched it off in Windows. */
  readonly isRenewal?: boolean
  readonly vtsPath?: string
  readonly global_edition?: boolean
  readonly plainTextureFiles?: boolean
  readonly updateApiUrl?: string
  readonly edition?: string
  readonly updateToken?: string
}

export interface RuntimeAutostartAnswer extends Result {
  /** Missing when Windows wasn't asked. */
  readonly enabled?: boolean
  readonly command?: string | null
}

/** All stored records by their storage key, and the first portion of the control panel's record. */
export interface RecordsAtStart {
  readonly records: UnknownRecord
  readonly panel: RecordPortion
}

export const systemRequests = {
  getVirtualDrive: positional<[], VirtualDriveAnswer>(),
  setVirtualDrive: positional<[driveLetter: string], VirtualDriveAnswer>(),
  checkDriveExists: positional<[driveLetter: string], { readonly exists: boolean }>(),
  setTopmost: positional<[topmost: boolean], Result>(),
  flashWindow: positional<[], Result>(),
  focusInputWindow: positional<[], Result>(),
  getLogPath: positional<[], string | null>(),
  /** Answers null when nothing is stored under the key. */
  readSharedStateSync: synchronous<[key: string], unknown>(),
  /** Reads all settings for the start of the page. Fails while another program has locked the file. */
  readSettingsSync: synchronous<[], RecordsAtStart>(),
  /** The next portion of the control panel's record. */
  readNextPanelPortion: positional<[], RecordPortion>(),
  /** Answers a warning for the user if the settings file was damaged. */
  checkSettings: positional<[], Result>(),
  writeSharedStateSync: synchronous<[key: string, value: unknown], Result>(),
  /**
   * Changes parts of stored records. Each path begins with the storage key. Succeeds when this and all earlier changes
   * are on disk. Changes that can't be written are kept, and each further request tries to write them again, even a
   * request without changes.
   */
  changeSharedState: positional<[changes: readonly Change[]], Result>(),
  /** Reads the drive letter at the start of the page, for settings that don't contain it. */
  readVirtualDriveSync: synchronous<[], string>(),
  getAppVersion: positional<[], string>(),
  /** Reports that navigation and the check for updates work. */
  reportPageStart: positional<[], Result>(),
  setStopModelOnLauncherExit: positional<[value: boolean], Result>(),
  /** Earlier name of `setStopModelOnLauncherExit`. */
  setCloseVtsOnExit: positional<[value: boolean], Result>(),
  /** Obsolete: does nothing. */
  setKeepVtsModelLoadedOnExit: positional<[value: boolean], Result>(),
  setPlainTextureFiles: positional<[value: boolean], Result>(),
  setRuntimeAutostart: oneRecord<RuntimeAutostartRequest, RuntimeAutostartAnswer>(),
  getRuntimeAutostart: positional<[], RuntimeAutostartAnswer>(),
  openExternal: positional<[url: string], Result>(),
  /** Answers the path of the file that the user chose in a file input of the page. Empty if there is none. */
  chosenFilePath: positional<[selector: string], string>(),
  /** Ends the command that the event `exclusive-command` has named. The caller of that command gets `cancelled`. */
  endExclusiveCommand: positional<[id: number], Result>(),
}
