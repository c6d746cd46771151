import { isRecord, textOf } from '../../../../../shared/records.ts'
import { i18n } from '../../../services/i18n.ts'
import type { CameraRecord } from './camera-record.ts'
import type { CameraPatch } from './camera-store.ts'
import { OfficialCameraGuides } from './guides/official-guides.ts'

/**
 * Returns the name in the user's language. Ignores a name that is the same as the framing's, unless the creator has
 * typed it, and uses the camera's own name instead.
 */
export function cameraName(camera: CameraRecord): string {
  const { meta, cameraGuide, nameI18n } = camera
  const framing = OfficialCameraGuides.displayName(OfficialCameraGuides.resolveForResource({ ...camera, raw: camera }))
  const isTyped = meta?.cameraGuideNamesExplicit === true || cameraGuide?.namesExplicit === true
  const names = [nameI18n, isRecord(cameraGuide) ? cameraGuide.nameI18n : null]
  const localized = names.map(texts => OfficialCameraGuides.localized(texts))
  const telling = localized.find(name => name !== '' && (isTyped || name !== framing))
  return telling || camera.name || textOf(camera.title) || camera.id || i18n.t('cp.tabCameras')
}

/**
 * Sets the new name for all languages: an old name in the user's language would hide it. `isRenamed` keeps it when the
 * camera's package is updated.
 */
export function renamePatch(camera: CameraRecord, name: string): CameraPatch {
  const hasNames = [camera.nameI18n, camera.cameraGuide?.nameI18n].some(names => OfficialCameraGuides.localized(names))
  if (name === camera.name || !hasNames) return { name }
  return {
    name,
    nameI18n: Object.fromEntries(i18n.getSupportedLanguages().map(({ code }) => [code, name])),
    meta: { ...camera.meta, isRenamed: true },
  }
}
