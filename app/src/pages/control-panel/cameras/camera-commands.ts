/*
 * Carries out what the user does with cameras: save, edit, replace the position, show it and set
 * body types. A command asks in a dialog where needed, reads the model through `look`, writes to
 * the store, then redraws and reports by toast. The store is the shared state, and redrawing comes
 * after the write, so the page shows the new values. Failures while reading or saving a position
 * become warnings or a null result instead of rejected promises.
 */
import { errorText } from '../../../../../shared/results.ts'
import { i18n } from '../../../services/i18n.ts'
import { inUserLanguage } from '../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import { isCreator } from '../../account/signed-in.ts'
import { askForBodyType } from './body-type-dialog.ts'
import { askForCamera, type CameraAnswer, secondsOrDefault } from './camera-dialog.ts'
import { cameraName, renamePatch } from './camera-name.ts'
import { CAMERA_DEFAULT_TIME, type CameraRecord } from './camera-record.ts'
import type { CameraStore } from './camera-store.ts'
import { blankDraft, draftOf, type GuideDraft, guidePatch } from './guides/guide-draft.ts'
import type { CameraStage } from './motion/camera-stage.ts'
import type { ModelPlacement } from './placement.ts'

/** What the camera commands need. */
export interface CameraCommandContext {
  readonly store: CameraStore
  readonly stage: CameraStage
  /**
   * Reads the model's current placement. Null means that it can't be read, which the commands
   * treat as a reason to stop and not as an error.
   */
  readonly look: () => Promise<ModelPlacement | null>
  readonly redraw: () => void
  /** Returns the id of the folder that the user has opened, or null. */
  readonly openFolder: () => string | null
}

/**
 * Asks for a name and time, saves the camera and puts it into the open folder, if there is one.
 */
export async function askAndSaveCamera(context: CameraCommandContext): Promise<void> {
  const answer = await askForCamera({
    title: i18n.t('cp.cameras.saveCurrentTitle'),
    subtitle: i18n.t('cp.cameras.saveSubtitle'),
    name: '',
    seconds: CAMERA_DEFAULT_TIME,
    timeHint: i18n.t('cp.cameras.longMoveHint'),
    asksForExpressions: true,
    guide: isCreator() ? blankDraft : null,
    // Takes any answer, since gaps are filled later: an empty name becomes one with the time of
    // day, and an empty or negative time becomes the default.
    accepts: () => true,
  })
  const camera = answer && (await saveCamera(context, { ...answer, seconds: secondsOrDefault(answer.seconds) }))
  const folderId = context.openFolder()
  if (!camera || !folderId) return
  context.store.addToFolder(folderId, camera.id)
  // `saveCamera` has already redrawn, but before the camera was in the folder.
  context.redraw()
}

/** Saves the model's current position. Null if VTube Studio doesn't return the position or the active expressions. */
export async function saveCamera(
  { store, stage, look, redraw }: CameraCommandContext,
  {
    name,
    seconds,
    withExpressions,
    guide,
  }: Omit<CameraAnswer, 'guide'> & { readonly guide: Partial<GuideDraft> | null },
): Promise<CameraRecord | null> {
  try {
    const placement = await look()
    if (!placement) {
      showWarning(i18n.t('cp.cameras.saveWithoutPlace'))
      return null
    }
    // An empty list means that no expression is on and passes the next check, as arrays are
    // truthy. Only a missing list stops the saving, so a camera never silently lacks the
    // expressions that the user wanted.
    const expressionIds = withExpressions ? await stage.activeExpressions() : []
    if (!expressionIds) {
      showWarning(i18n.t('cp.cameras.saveWithoutExpressions'))
      return null
    }
    // A new camera has no body type of its own, hence the null: `storedPlacement` then goes by the
    // global one. With `adult` in force, a size of -40 is stored as -45, so that adding the offset
    // of 5 gives -40 again.
    const { camera } = store.createCamera({
      name: name || i18n.t('cp.cameras.nameByTime', { time: timeOfDay() }),
      ...store.storedPlacement(placement, { bodyTypeAdjustments: null }),
      expressionIds,
      timeInSeconds: seconds,
      ...guidePatch(guide ?? {}),
    })
    showSuccess(i18n.t('cp.camSaved'))
    redraw()
    return camera
  } catch (error) {
    warnOf(i18n.t('cp.cameras.saveFailed', { reason: inUserLanguage(errorText(error)) }), error)
    return null
  }
}

/**
 * Hours and minutes with two digits each, such as 14:05, whatever the user's language.
 */
function timeOfDay(): string {
  return new Date().toLocaleTimeString('zh-CN', { hour: '2-digit', minute: '2-digit' })
}

/**
 * Edits name, time and, for creators, the guide. The position and the expressions stay as they
 * are.
 */
export async function askAndChangeCamera({ store, redraw }: CameraCommandContext, cameraId: string): Promise<void> {
  const camera = store.getCamera(cameraId)
  if (!camera) return
  const answer = await askForCamera({
    title: i18n.t('cp.cameras.editCamera'),
    subtitle: cameraName(camera),
    name: camera.name,
    seconds: camera.timeInSeconds,
    timeHint: i18n.t('cp.cameras.longMoveAnimationHint'),
    asksForExpressions: false,
    guide: isCreator() ? draftOf(camera) : null,
    accepts: isComplete,
  })
  if (!answer) return
  const { name, seconds: timeInSeconds, guide } = answer
  // For a creator the patch of the guide comes after the name, so its members win if both have
  // one. Other users have no guide to edit, and `renamePatch` works out what a new name changes.
  const named = guide ? { name, ...guidePatch(guide, camera) } : renamePatch(camera, name)
  const changed = store.updateCamera(cameraId, { ...named, timeInSeconds })
  redraw()
  if (changed.success) showSuccess(i18n.t('cp.cameras.updated'))
}

/**
 * Reports one problem at a time, the name first. `seconds >= 0` is also false for NaN, so an empty
 * time field is refused here, whereas saving a new camera accepts it.
 */
function isComplete({ name, seconds }: CameraAnswer): boolean {
  const problem = name === '' ? 'cp.cameras.nameRequired' : seconds >= 0 ? null : 'cp.cameras.transitionTimeInvalid'
  if (problem) showWarning(i18n.t(problem))
  return problem === null
}

/**
 * Tells the user where the model stands, without changing anything.
 */
export async function showPlacement({ look }: Pick<CameraCommandContext, 'look'>): Promise<void> {
  try {
    const placement = await look()
    if (!placement) return showWarning(i18n.t('cp.cameras.noPlace'))
    const { positionX, positionY, rotation, size } = placement
    const [x, y] = [positionX.toFixed(2), positionY.toFixed(2)]
    showSuccess(i18n.t('cp.cameras.place', { x, y, rotation: rotation.toFixed(1), size: size.toFixed(1) }))
  } catch (error) {
    warnOf(i18n.t('cp.cameras.placeFailed', { reason: inUserLanguage(errorText(error)) }), error)
  }
}

/** Replaces only the position of a saved camera by the model's current one. Null if nothing was changed. */
export async function replacePlacement(
  { store, look, redraw }: CameraCommandContext,
  cameraId: string,
  isSilent: boolean,
): Promise<CameraRecord | null> {
  const camera = store.getCamera(cameraId)
  if (!camera) return null
  try {
    const placement = await look()
    if (!placement) {
      if (!isSilent) showWarning(i18n.t('cp.cameras.replaceWithoutPlace'))
      return null
    }
    // Passing the camera makes the store take out the camera's own body offsets, if it has them.
    // Storing the placement as seen would add the offsets twice when the camera is used.
    const changed = store.updateCamera(cameraId, store.storedPlacement(placement, camera))
    if (!changed.success) return null
    redraw()
    const [x, y] = [placement.positionX.toFixed(1), placement.positionY.toFixed(1)]
    if (!isSilent) showSuccess(i18n.t('cp.cameras.replaced', { x, y }))
    return changed.camera
  } catch (error) {
    // A silent call neither shows nor logs the failure; null is the only sign of it.
    if (!isSilent) warnOf(i18n.t('cp.cameras.replaceFailed'), error)
    return null
  }
}

/**
 * A camera without adjustments starts the dialog with the global ones, so the user fine-tunes what
 * is in force.
 */
export async function askForCameraBodyType({ store, redraw }: CameraCommandContext, cameraId: string): Promise<void> {
  const camera = store.getCamera(cameraId)
  if (!camera) return
  const answer = await askForBodyType({
    title: i18n.t('cp.cameras.bodyTitle'),
    subtitle: camera.name,
    note: i18n.t('cp.cameras.bodyNote'),
    adjustments: camera.bodyTypeAdjustments ?? store.getGlobalBodyType(),
  })
  // No answer means that the user cancelled. An answer whose adjustments are null is a change and
  // goes on.
  if (!answer) return
  // An empty object has no members, so `hasAdjustments` returns false for it and the card loses
  // its mark.
  store.updateCamera(cameraId, { bodyTypeAdjustments: answer.adjustments ?? {} })
  redraw()
  showSuccess(answer.done)
}

/**
 * Changes the offsets for cameras without their own. Null goes to the store as it is and removes
 * them.
 */
export async function askForGlobalBodyType({ store, redraw }: CameraCommandContext): Promise<void> {
  const answer = await askForBodyType({
    title: i18n.t('cp.cameras.globalBodyTitle'),
    note: i18n.t('cp.cameras.globalBodyNote'),
    adjustments: store.getGlobalBodyType(),
  })
  if (!answer) return
  store.setGlobalBodyType(answer.adjustments)
  redraw()
  showSuccess(answer.done)
}

/**
 * The console gets the error itself, the user only the message.
 */
function warnOf(message: string, error: unknown): void {
  console.warn('[CP:Cameras]', message, error)
  showWarning(message)
}
