import type { UnknownRecord } from '../../shared/records.ts'
import type { Answer, Result } from '../../shared/results.ts'
import { oneRecord, positional } from './request.ts'

/** How an update ended, as far as the launcher is still there to tell. */
export interface UpdateDownloadResult extends Result {
  /** By the user. */
  readonly cancelled?: true
  readonly insufficientDiskSpace?: boolean
  readonly openedReleasePage?: boolean
  /** The last changes of the running model could not be saved; the user is to know before the installer starts. */
  readonly requiresRuntimeDecision?: boolean
  readonly installerPath?: string
  readonly backupPath?: string
  readonly backupError?: string
  readonly cachePath?: string
  readonly fallbackCache?: UnknownRecord
}

export interface V1SwitchResult extends Result {
  readonly launcherPath?: string
  readonly folderPath?: string
}

export const updateRequests = {
  /** Whether models may have changes to save. VTube Studio then closes before the installer starts. */
  updateClosesVts: positional<[], Answer<{ readonly closesVts: boolean }>>(),
  /** Tries the addresses in turn; opens the release page when none has that version. May ask the user. */
  downloadUpdate: positional<
    [addresses: string | readonly string[], releasePageUrl: string, globalEdition: boolean, version: string],
    UpdateDownloadResult
  >(),
  /** Ends a download; from then on an update cannot be stopped. */
  stopUpdateDownload: positional<[], Result>(),
  continueUpdateAfterRuntimeBackup: oneRecord<
    { readonly installerPath?: string; readonly backupPath?: string },
    Result & { readonly backupPath: string }
  >(),
  /** Brings the previous launcher onto this computer; the models stay on stage meanwhile. */
  fetchV1Launcher: positional<[vtsRoot: string, isCN: boolean], V1SwitchResult>(),
  switchToV1Launcher: positional<[vtsRoot: string, isCN: boolean], V1SwitchResult>(),
}
