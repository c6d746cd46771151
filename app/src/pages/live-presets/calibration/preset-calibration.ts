/*
 * Gathers what fits a preset to the user's model into one object for the live presets page. Most
 * members only pass on functions of the neighbouring modules; rebinding cameras has steps of its
 * own and needs the page for them. It gets the control panel ready, installs the preset's cameras,
 * reads them, and then hands over to the calibration.
 */
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { showWarning } from '../../../utils/toast.ts'
import { cameraDependencies } from '../cameras/camera-dependencies.ts'
import { closeDetail } from '../details/detail-window.ts'
import type { LivePresetsPage } from '../live-presets-page.ts'
import type { PresetAdjustment } from '../page-parts.ts'
import { needsCameraBinding } from './camera-binding.ts'
import { CameraCalibration } from './camera-calibration.ts'
import { applyItemSceneCalibrations } from './item-scene-calibration.ts'
import { applyLivePresetModelEffectPreference } from './model-effects.ts'

/** Adjusts presets to the user's own model before they run. */
export class PresetCalibration implements PresetAdjustment {
  readonly needsCameraBinding = needsCameraBinding
  readonly applyItemSceneCalibrations = applyItemSceneCalibrations
  readonly applyLivePresetModelEffectPreference = applyLivePresetModelEffectPreference
  readonly #page: LivePresetsPage

  constructor(page: LivePresetsPage) {
    this.#page = page
  }

  async openCameraRebind(preset: LivePresetSummary, { runAfterBinding }: { readonly runAfterBinding: boolean }) {
    const page = this.#page
    const panel = await page.ensureControlPanelRuntimeReady()
    // Must come before the cameras are read: `cameraDependencies` prefers `installedResourceId` as
    // the camera's id.
    await page.installLivePresetDependencies(preset, { domains: ['cameras'], refreshResources: false })
    const cameras = cameraDependencies(preset)
    // A preset with nothing but camera groups ends here too, with its detail window still open.
    if (cameras.length === 0) {
      showWarning(i18n.t('livePresets.noCamerasToRebind'))
      return false
    }
    closeDetail()
    // Looks the tab up at each call, so no tab object is held on to here.
    const camerasTab = () => panel.getTab('cameras')
    return new CameraCalibration({ preset, cameras, camerasTab, runAfterBinding }).open()
  }
}
