import { errorText } from '../../../../../shared/results.ts'
import { i18n } from '../../../services/i18n.ts'
import { inUserLanguage } from '../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import { isCreator } from '../../account/signed-in.ts'
import { askForBodyType } from './body-type-dialog.ts'
import { askForCamera, type CameraAnswer, secondsOrUsual } from './camera-dialog.ts'
import { cameraName, renaming } from './camera-name.ts'
import { CAMERA_DEFAULT_TIME, type CameraRecord } from './camera-record.ts'
import type { CameraStore } from './camera-store.ts'
import { blankDraft, draftOf, type GuideDraft, guidePatch } from './guides/guide-draft.ts'
import type { CameraStage } from './motion/camera-stage.ts'
import type { ModelPlacement } from './placement.ts'

/** What the user does with saved cameras, apart from moving the model. */
export interface CameraDesk {
  readonly store: CameraStore
  readonly stage: CameraStage
  readonly look: () => Promise<ModelPlacement | null>
  readonly redraw: () => void
  /** The folder whose cameras the user has before him. */
  readonly openFolder: () => string | null
}

export async function askAndSaveCamera(desk: CameraDesk): Promise<void> {
  const answer = await askForCamera({
    title: i18n.t('cp.cameras.saveCurrentTitle'),
    subtitle: i18n.t('cp.cameras.saveSubtitle'),
    name: '',
    seconds: CAMERA_DEFAULT_TIME,
    timeHint: i18n.t('cp.cameras.longMoveHint'),
    asksForExpressions: true,
    guide: isCreator() ? blankDraft : null,
    accepts: () => true,
  })
  const camera = answer && (await saveCamera(desk, { ...answer, seconds: secondsOrUsual(answer.seconds) }))
  const folderId = desk.openFolder()
  if (!camera || !folderId) return
  desk.store.addToFolder(folderId, camera.id)
  desk.redraw()
}

/** Saves where the model stands now. Null when that cannot be read. */
export async function saveCamera(
  { store, stage, look, redraw }: CameraDesk,
  {
    name,
    seconds,
    withExpressions,
    guide,
  }: Omit<CameraAnswer, 'guide'> & { readonly guide: Partial<GuideDraft> | null },
): Promise<CameraRecord | null> {
  try {
    const place = await look()
    if (!place) {
      showWarning(i18n.t('cp.cameras.saveWithoutPlace'))
      return null
    }
    const expressionIds = withExpressions ? ((await stage.activeExpressions()) ?? []) : []
    const { camera } = store.createCamera({
      name: name || i18n.t('cp.cameras.nameByTime', { time: timeOfDay() }),
      ...place,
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

function timeOfDay(): string {
  return new Date().toLocaleTimeString('zh-CN', { hour: '2-digit', minute: '2-digit' })
}

export async function askAndChangeCamera({ store, redraw }: CameraDesk, cameraId: string): Promise<void> {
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
  const named = guide ? { name, ...guidePatch(guide, camera) } : renaming(camera, name)
  const changed = store.updateCamera(cameraId, { ...named, timeInSeconds })
  redraw()
  if (changed.success) showSuccess(i18n.t('cp.cameras.updated'))
}

function isComplete({ name, seconds }: CameraAnswer): boolean {
  const fault = name === '' ? 'cp.cameras.nameRequired' : seconds >= 0 ? null : 'cp.cameras.transitionTimeInvalid'
  if (fault) showWarning(i18n.t(fault))
  return fault === null
}

export async function showPlacement({ look }: Pick<CameraDesk, 'look'>): Promise<void> {
  try {
    const place = await look()
    if (!place) return showWarning(i18n.t('cp.cameras.noPlace'))
    const { positionX, positionY, rotation, size } = place
    const [x, y] = [positionX.toFixed(2), positionY.toFixed(2)]
    showSuccess(i18n.t('cp.cameras.place', { x, y, rotation: rotation.toFixed(1), size: size.toFixed(1) }))
  } catch (error) {
    warnOf(i18n.t('cp.cameras.placeFailed', { reason: inUserLanguage(errorText(error)) }), error)
  }
}

/** The camera moves to where the model stands now, and keeps everything else. Null when nothing was changed. */
export async function replacePlacement(
  { store, look, redraw }: CameraDesk,
  cameraId: string,
  isSilent: boolean,
): Promise<CameraRecord | null> {
  if (!store.getCamera(cameraId)) return null
  try {
    const place = await look()
    const changed = place && store.updateCamera(cameraId, place)
    if (!changed && !isSilent) showWarning(i18n.t('cp.cameras.replaceWithoutPlace'))
    if (!changed?.success) return null
    redraw()
    const { positionX, positionY } = changed.camera
    const [x, y] = [positionX.toFixed(1), positionY.toFixed(1)]
    if (!isSilent) showSuccess(i18n.t('cp.cameras.replaced', { x, y }))
    return changed.camera
  } catch (error) {
    if (!isSilent) warnOf(i18n.t('cp.cameras.replaceFailed'), error)
    return null
  }
}

export async function askForCameraBodyType({ store, redraw }: CameraDesk, cameraId: string): Promise<void> {
  const camera = store.getCamera(cameraId)
  if (!camera) return
  const answer = await askForBodyType({
    title: i18n.t('cp.cameras.bodyTitle'),
    subtitle: camera.name,
    note: i18n.t('cp.cameras.bodyNote'),
    adjustments: camera.bodyTypeAdjustments ?? store.getGlobalBodyType(),
  })
  if (!answer) return
  store.updateCamera(cameraId, { bodyTypeAdjustments: answer.adjustments ?? {} })
  redraw()
  showSuccess(answer.done)
}

export async function askForGlobalBodyType({ store, redraw }: CameraDesk): Promise<void> {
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

function warnOf(message: string, error: unknown): void {
  console.warn('[CP:Cameras]', message, error)
  showWarning(message)
}
