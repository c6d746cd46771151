/*
 * Prepares what the user sees when a preset's camera has to be confirmed: a title, a hint and a
 * drawing of the framing. The author's note is looked up first and then passed to the title and
 * the hint, which fall back to translated standard texts when it is undefined. The drawing needs
 * no note and rests on the camera's data alone.
 */
import type { TemplateResult } from 'lit-html'
import { firstFilledText, recordOf } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { guideDiagram } from '../../control-panel/cameras/guides/guide-diagram.ts'
import { defaultPose, normalizedPose } from '../../control-panel/cameras/guides/guide-pose.ts'
import type { CameraDependency } from '../cameras/camera-dependencies.ts'
import { inCurrentLanguage, type LivePresetNote, notesOf } from '../details/preset-notes.ts'

/** Returns the author's note for a camera. Notes can name the camera by any of its ids or keys. */
export function noteForCamera(preset: LivePresetSummary, camera: CameraDependency): LivePresetNote | undefined {
  const { assetId, cameraId, officialCameraKey, guide, dep } = camera
  // Keys are read from both places that can hold the camera's config, so a note matches whichever
  // of them names it.
  const configs = [recordOf(dep.configData), recordOf(recordOf(dep.assetRegistry).configData)]
  const ownKeys = configs.map(({ meta }) => firstFilledText(recordOf(meta).officialCameraKey))
  // Empty ids are dropped here. Otherwise a note without a target would match any camera that
  // lacks one of its ids.
  const names = [assetId, cameraId, officialCameraKey, guide?.key, guide?.safeKey, ...ownKeys].filter(Boolean)
  return notesOf(preset).find(({ target }) => names.includes(target))
}

export function cameraGuideTitle({ displayName }: CameraDependency, note: LivePresetNote | undefined): string {
  return note?.title || i18n.t('livePresets.cameraNeedsConfirm', { camera: displayName })
}

export function cameraGuideHint({ dep }: CameraDependency, note: LivePresetNote | undefined): string {
  const { bindingHintI18n, hintI18n, cameraGuide } = recordOf(dep.configData)
  const texts = [bindingHintI18n, hintI18n, recordOf(cameraGuide).hintI18n].find(Boolean)
  return inCurrentLanguage(texts) || note?.text || i18n.t('livePresets.cameraNeedsConfirmBody')
}

/** Draws the camera's framing, with the camera's own name below it. */
export function cameraGuideDiagram({ guide, dep, displayName }: CameraDependency): TemplateResult {
  const { cameraGuide, guideLayout } = recordOf(dep.configData)
  const own = recordOf(cameraGuide)
  const layout = firstFilledText(guide?.layout, own.layout, guideLayout) || 'custom'
  const shown = { key: '', safeKey: '', layout, nameI18n: { [i18n.getLanguage()]: displayName }, hintI18n: {} }
  // The config's own pose wins over the guide's, the reverse of the layout, where the guide comes
  // first.
  const pose = normalizedPose(own.pose ?? guide?.pose, defaultPose(shown))
  return guideDiagram({ guide: shown, pose, poseDrag: null })
}
