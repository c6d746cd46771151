import { type Answer, isConnectionLost } from '../../../shared/results.ts'
import type { ActionContext, Failure } from '../action.ts'
import { isBuiltinAsset, type Picture, pictureOf } from '../asset-pictures.ts'
import { type AssetSource, assetSource } from '../asset-source.ts'
import { type BackgroundFile, readBackgrounds } from '../background-files.ts'
import { failureOf } from '../errors.ts'
import { type BackgroundStatus, compareSides, type ReloadStatus, reloadRequestOf } from '../model-file-status.ts'
import { readSides } from './reload-status.ts'

export const backgroundActions = { list_backgrounds: listBackgrounds }

export interface BackgroundList {
  readonly backgrounds: readonly BackgroundEntry[]
  /** How many cannot be switched to before the model's file has been applied. */
  readonly unboundCount: number
  /** A failure when no model is loaded. */
  readonly reloadStatus: ReloadStatus | Failure
}

export interface BackgroundEntry extends Picture, AssetSource {
  readonly id: string
  readonly name: string
  readonly rawName: string
  /** What the panel remembers a background by. */
  readonly nameNoExt: string
  readonly fileName: string
  readonly filePath: string
  /** The hotkey of the current model that switches to it; empty when there is none yet. */
  readonly hotkeyID: string
  readonly hasBound: boolean
  readonly needsReload: boolean
  readonly needsRestart: boolean
  readonly needsApply: boolean
  readonly isVideo: boolean
  readonly isBuiltinAsset: boolean
}

/** Without a model on stage the backgrounds are listed all the same; none of them can be switched to then. */
async function listBackgrounds(context: ActionContext): Promise<Answer<BackgroundList>> {
  const installation = await context.installation()
  const [files, compared] = await Promise.all([
    readBackgrounds(installation.backgrounds),
    readSides(context.session, installation).then(
      sides => ({ status: compareSides(reloadRequestOf({}), sides) }),
      error => ({ refusal: refusalOf(error) }),
    ),
  ])
  const states = 'status' in compared ? compared.status.domains.backgrounds.items : []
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
    reloadStatus: 'status' in compared ? compared.status : compared.refusal,
  }
}

/** A lost connection fails the whole list: the panel would take every background for one without a hotkey. */
function refusalOf(error: unknown): Failure {
  const failure = failureOf(error)
  if (!failure || isConnectionLost(failure)) throw error
  return failure
}

async function backgroundEntry(
  file: BackgroundFile,
  state: BackgroundStatus | undefined,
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
    ...(await pictureOf(file.path)),
    isBuiltinAsset: isBuiltinAsset(fileName),
    ...(await assetSource(file.path, driveLetter)),
  }
}
