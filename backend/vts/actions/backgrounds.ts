import { type Answer, isConnectionLost } from '../../../shared/results.ts'
import { type Failure, failureOf } from '../../failures.ts'
import type { ActionContext } from '../action.ts'
import { type AssetLocation, assetLocation } from '../asset-location.ts'
import { type BackgroundFile, readBackgrounds } from '../background-files.ts'
import { type CardImage, cardImageOf, isBuiltinAsset } from '../card-image.ts'
import { backgroundHotkeyID } from '../hotkey-plan.ts'
import { type BackgroundStatus, type ReloadStatus, reloadRequestOf, reloadStatusOf } from '../model-file-status.ts'
import { readHotkeyState } from './reload-status.ts'

export const backgroundActions = { list_backgrounds: listBackgrounds }

export interface BackgroundList {
  readonly backgrounds: readonly BackgroundEntry[]
  /** How many backgrounds can't be used before the model's file has been updated. */
  readonly unboundCount: number
  /** Says which backgrounds need a reload or restart; a failure when no model is loaded. */
  readonly reloadStatus: ReloadStatus | Failure
}

export interface BackgroundEntry extends CardImage, AssetLocation {
  readonly id: string
  readonly name: string
  readonly rawName: string
  /** The name by which the panel stores settings for a background. */
  readonly nameNoExt: string
  readonly fileName: string
  readonly filePath: string
  /** The current model's hotkey for this background; empty when there is none yet. */
  readonly hotkeyID: string
  readonly hasBound: boolean
  readonly needsReload: boolean
  readonly needsRestart: boolean
  readonly needsApply: boolean
  readonly isVideo: boolean
  readonly isBuiltinAsset: boolean
}

/** Lists all backgrounds, also without a model. The user can't switch between them then. */
async function listBackgrounds(context: ActionContext): Promise<Answer<BackgroundList>> {
  const installation = await context.installation()
  const [files, reloadStatus] = await Promise.all([
    readBackgrounds(installation.backgrounds),
    readHotkeyState(context.session, installation).then(
      sides => reloadStatusOf(reloadRequestOf({}), sides),
      error => refusalOf(error),
    ),
  ])
  const states = reloadStatus.success ? reloadStatus.domains.backgrounds.items : await loadedStates(context, files)
  const backgrounds = await Promise.all(
    files.map(file => {
      const state = states.find(({ file: fileName }) => fileName === file.fileName)
      return backgroundEntry(file, state, context.driveLetter)
    }),
  )
  return {
    success: true,
    backgrounds,
    unboundCount: backgrounds.filter(background => background.needsApply).length,
    reloadStatus,
  }
}

/** `needsReload` and `needsRestart` are missing while the model's file can't be read. */
type BackgroundState = Pick<BackgroundStatus, 'file' | 'hotkeyID'> &
  Partial<Pick<BackgroundStatus, 'needsReload' | 'needsRestart'>>

/** Returns the failure, but throws a lost connection: the panel then keeps its last list. */
function refusalOf(error: unknown): Failure {
  const failure = failureOf(error)
  if (!failure || isConnectionLost(failure)) throw error
  return failure
}

/** Returns the hotkeys that VTube Studio has loaded. They work although the model's file can't be read. */
async function loadedStates(
  { session }: ActionContext,
  files: readonly BackgroundFile[],
): Promise<readonly BackgroundState[]> {
  const { availableHotkeys } = await session.request('HotkeysInCurrentModelRequest', {})
  const hotkeys = availableHotkeys.map(({ hotkeyID, type, file }) => ({ HotkeyID: hotkeyID, Action: type, File: file }))
  return files.map(({ fileName, name }) => ({ file: fileName, hotkeyID: backgroundHotkeyID(hotkeys, name) ?? '' }))
}

async function backgroundEntry(
  file: BackgroundFile,
  state: BackgroundState | undefined,
  driveLetter: string,
): Promise<BackgroundEntry> {
  const { fileName, name } = file
  const needsReload = state?.needsReload ?? false
  const needsRestart = state?.needsRestart ?? false
  return {
    id: name,
    name,
    rawName: fileName,
    nameNoExt: name,
    fileName,
    filePath: file.path,
    hotkeyID: state?.hotkeyID ?? '',
    hasBound: (state?.hotkeyID ?? '') !== '',
    needsReload,
    needsRestart,
    needsApply: needsReload || needsRestart,
    isVideo: file.isVideo,
    ...(await cardImageOf(file.path)),
    isBuiltinAsset: isBuiltinAsset(fileName),
    ...(await assetLocation(file.path, driveLetter)),
  }
}
