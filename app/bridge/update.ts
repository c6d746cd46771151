import type { UnknownRecord } from '../../shared/records.ts'
import type { Answer, Result } from '../../shared/results.ts'
import { oneRecord, positional } from './request.ts'

/** How an update ended. The launcher closes before the installer ends, so the installer's result is unknown. */
export interface UpdateDownloadResult extends Result {
  /** True when the user cancelled. */
  readonly cancelled?: true
  readonly insufficientDiskSpace?: boolean
  readonly openedReleasePage?: boolean
  /** The last changes of the running model could not be saved. Tell the user before the installer starts. */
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
  /** Asks whether models may have unsaved changes. If so, VTube Studio is closed before the installer starts. */
  updateClosesVts: positional<[], Answer<{ readonly closesVts: boolean }>>(),
  /** Tries the addresses in turn. Opens the release page if none of them has this version. May ask the user. */
  downloadUpdate: positional<
    [addresses: string | readonly string[], releasePageUrl: string, globalEdition: boolean, version: string],
    UpdateDownloadResult
  >(),
  /** Stops a download. After the download the update can't be stopped. */
  stopUpdateDownload: positional<[], Result>(),
  continueUpdateAfterRuntimeBackup: oneRecord<
    { readonly installerPath?: string; readonly backupPath?: string },
    Result & { readonly backupPath: string }
  >(),
  /** Downloads the previous launcher. The loaded models stay in VTube Studio. */
  fetchV1Launcher: positional<[vtsRoot: string, isCN: boolean], V1SwitchResult>(),
  switchToV1Launcher: positional<[vtsRoot: string, isCN: boolean], V1SwitchResult>(),
}
