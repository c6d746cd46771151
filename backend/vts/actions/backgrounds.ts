import { driveRoot } from '../../../platform/drives.ts'
import { isInside } from '../../../platform/files.ts'
import type { Action, ActionContext, ActionResult } from '../action.ts'
import { isBuiltinAsset, pictureOf } from '../asset-pictures.ts'
import { type BackgroundFile, readBackgrounds } from '../background-files.ts'
import { failureOf } from '../errors.ts'
import { type BackgroundStatus, compareSides, reloadRequestOf } from '../model-file-status.ts'
import { readSides } from './reload-status.ts'

export const backgroundActions: Readonly<Record<string, Action>> = {
  list_backgrounds: listBackgrounds,
}

/** Without a model on stage the backgrounds are listed all the same; none of them can be switched to then. */
async function listBackgrounds(context: ActionContext): Promise<ActionResult> {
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
function refusalOf(error: unknown): ActionResult {
  const failure = failureOf(error)
  if (!failure || failure.reason === 'connection') throw error
  return failure
}

async function backgroundEntry(file: BackgroundFile, state: BackgroundStatus | undefined, driveLetter: string) {
  const { fileName, name, linkTarget } = file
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
    linkTarget,
    isProtectedRuntimeSource: linkTarget !== '' && comesFromRuntime(linkTarget, driveLetter),
  }
}

function comesFromRuntime(target: string, driveLetter: string): boolean {
  return isInside(driveRoot(driveLetter), target) || /[\\/]protected_assets[\\/]/i.test(target)
}
