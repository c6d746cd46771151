import { errorText } from '../../../../../shared/results.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { showError, showWarning } from '../../../utils/toast.ts'
import { openItemSceneCalibration } from '../calibration/item-scene-calibration.ts'
import { switchModelEffects } from '../calibration/model-effects.ts'
import { openDetail } from '../details/detail-window.ts'
import { importForEditing } from '../editing/import-for-editing.ts'
import type { LivePresetsPage } from '../live-presets-page.ts'
import { repairPreset } from '../repair-preset.ts'
import { configureShortcut } from '../shortcuts/preset-shortcuts.ts'
import { cardFacts } from './card-facts.ts'
import { presetStateOf } from './preset-state.ts'
import { showPanelTab } from './show-panel-tab.ts'

type ActionHandler = (page: LivePresetsPage, preset: LivePresetSummary) => unknown

/** Handlers for the buttons on a card and in the details, by their `data-action`. */
const actionHandlers: Readonly<Record<string, ActionHandler>> = {
  detail: (page, preset) =>
    openDetail(preset, cardFacts(page, preset), action => followPresetAction(page, preset, action)),
  enable: (page, preset) => page.enableLivePreset(preset),
  deactivate: (page, preset) => page.endLivePreset(preset),
  edit: importForEditing,
  'fetch-again': repairPreset,
  async shortcut(page, preset) {
    if (await configureShortcut(preset, page.livePresets, page.cp)) page.view.render()
  },
  'rebind-camera': (page, preset) => page.fitting.openCameraRebind(preset, { runAfterBinding: false }),
  'calibrate-items': (_page, preset) => openItemSceneCalibration(preset),
  'toggle-model-effects': toggleLivePresetModelEffects,
}

/** Runs the action of a button. While the preset is being prepared, it can only be ended or looked at. */
export async function followPresetAction(
  page: LivePresetsPage,
  preset: LivePresetSummary,
  action: string,
): Promise<void> {
  const isFree = !page.isLivePresetActionBusy(preset) || action === 'detail' || action === 'deactivate'
  if (!isFree || !Object.hasOwn(actionHandlers, action)) return
  try {
    await actionHandlers[action]?.(page, preset)
  } catch (error) {
    console.error('[LivePresets]', action, error)
    showError(errorText(error))
  }
}

/** Turns the preset's special effects for the model on or off. Not possible while viewers can see them. */
function toggleLivePresetModelEffects(page: LivePresetsPage, preset: LivePresetSummary): void {
  if (presetStateOf(page, preset).isOnAir) showWarning(i18n.t('livePresets.modelEffectsStopFirst'))
  else if (switchModelEffects(preset, page.livePresets)) page.view.render()
}

/** Opens the control panel's tab for colours of hair, eyes and clothes. Resolves to true if it is shown. */
export async function openModelRecolor({ cp }: LivePresetsPage): Promise<boolean> {
  try {
    await showPanelTab(cp, 'modelStyles')
    if (cp.currentTab === 'modelStyles') return true
  } catch (error) {
    console.warn('[LivePresets] model colours:', error)
  }
  showWarning(i18n.t('livePresets.openModelRecolorFailed'))
  return false
}
