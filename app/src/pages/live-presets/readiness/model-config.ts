/*
 * Checks before a show whether the model's configuration must be applied again for backgrounds or
 * item scenes, and does so if needed. The class first finds out whether the preset uses either of
 * them, and fetches the control panel only then. `makeReady` asks the panel for the current state,
 * gets the user's consent if VTube Studio has to restart, and applies the change. False at any
 * step means that the show must not start.
 */
import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { ItemSceneConfig } from '../../control-panel/items/scenes/scene-config.ts'
import { askBeforeRestart } from '../../control-panel/live/ask-before-restart.ts'
import { restartsVts } from '../../control-panel/live/reload-status-rules.ts'
import type { Panel } from '../../control-panel/panel.ts'
import type { ModelConfigReloadStatus } from '../../control-panel/reload-status.ts'
import { stepsOfLoadedModel } from '../../control-panel/workflow/reload/steps-needing-reload.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import { hasDependencyDomain } from '../dependencies.ts'
import { refreshControlPanelResources } from '../install/panel-lists.ts'
import { itemSceneRuntimeConfig } from '../rewriting/item-scenes.ts'

/** Makes sure that the current model has the hotkeys with which presets switch backgrounds and item scenes. */
export class ModelConfigReadiness {
  readonly #panel: () => Promise<Panel>
  readonly #check = new SingleFlight<boolean>()

  constructor(panel: () => Promise<Panel>) {
    this.#panel = panel
  }

  /**
   * Returns false if the preset can't start. The user has then seen the reason, or has declined a restart of VTube
   * Studio.
   */
  async ensureLivePresetBackgroundsReady(
    preset: LivePresetSummary,
    refreshDomains: readonly string[],
    workflow: WorkflowScript,
  ): Promise<boolean> {
    // Either source is enough: the preset's own dependencies or the domains that the caller names.
    const hasBackgrounds = hasDependencyDomain(preset, 'backgrounds') || refreshDomains.includes('backgrounds')
    if (!hasBackgrounds && !itemSceneRuntimeConfig(workflow)) return true
    return this.#check.run(async () => {
      const panel = await this.#panel()
      if (panel === null) return true
      // A model that the preset loads gets its hotkey for item scenes after that
      const scene = itemSceneRuntimeConfig({ steps: [...stepsOfLoadedModel(panel, workflow)] })
      // The scene found here can be null although the whole workflow has one. Without backgrounds
      // there is then nothing to prepare, and the model stays untouched.
      return (!hasBackgrounds && !scene) || makeReady(panel, hasBackgrounds, scene)
    })
  }
}

async function makeReady(panel: Panel, hasBackgrounds: boolean, scene: ItemSceneConfig | null): Promise<boolean> {
  if (hasBackgrounds) await refreshControlPanelResources(panel, ['backgrounds'])
  // The same patch goes into the check and into the reload below, so that both deal with the same
  // item scene. Undefined adds nothing when it is spread.
  const payloadPatch = scene ? { ensure_item_scene_runtime: true, item_scene_config: scene } : undefined
  const payload = { ...panel._buildModelConfigReloadPayload(), ...payloadPatch }
  const statusBefore = await panel.refreshModelConfigReloadState({ notifyTabs: true, payload })
  if (!statusBefore.success) {
    showWarning(reasonOf(statusBefore) || i18n.t('livePresets.itemSceneRuntimePrepareFailed'))
    return false
  }
  if (!mustApply(statusBefore)) return true
  // Only a restart needs consent; a plain reload goes ahead without a question. No warning follows
  // a refusal, since the user made that choice.
  if (restartsVts(statusBefore) && !(await askBeforeRestart('livePreset'))) return false
  const result = await panel.applyUnifiedModelConfigReload({
    reloadWait: 4.5,
    rerenderShell: true,
    rerenderActiveTab: false,
    notifyTabs: true,
    reason: 'live-preset-model-config-ready',
    statusBefore,
    payloadPatch,
  })
  if (!result.success) {
    // A cancelled reload stops the show as well, but without a warning.
    if (!result.cancelled) showWarning(reasonOf(result) || i18n.t('livePresets.modelConfigPrepareFailed'))
    return false
  }
  if (hasBackgrounds) await refreshControlPanelResources(panel, ['backgrounds'])
  return true
}

/**
 * One flag is enough. The domains are looked at too, so a need that only backgrounds or item
 * scenes report isn't missed. A status without `itemSceneRuntime` counts as no need there.
 */
function mustApply({ needsReload, summary, domains }: ModelConfigReloadStatus): boolean {
  const { backgrounds, itemSceneRuntime } = domains
  return (
    needsReload ||
    summary.needsApply ||
    backgrounds.needsReload ||
    backgrounds.needsRestart ||
    itemSceneRuntime?.needsReload === true
  )
}
