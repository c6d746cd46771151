import { ExclusiveGate } from '../../../../../../shared/async/exclusive-gate.ts'
import { recordOf, textOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { errorText } from '../../../../../../shared/results.ts'
import { sceneSlot } from '../../../../../../shared/scene-slot.ts'
import type { ItemSceneRecord, SceneOnStage } from '../../../../../bridge/control-panel.ts'
import { apiService } from '../../../../services/api-service.ts'
import { readStored, writeStored } from '../../../../services/stored-json.ts'
import { loadedSceneKey } from '../../../../stage/shown-preset.ts'
import { showWarning } from '../../../../utils/toast.ts'
import { askBeforeRestart } from '../../live/ask-before-restart.ts'
import { restartsVts } from '../../live/reload-status-rules.ts'
import type { Panel } from '../../panel.ts'
import { type ItemSceneConfig, ItemSceneConfigProtocol, sceneCapability } from './scene-config.ts'
import { type SceneOutcome, warningAbout } from './scene-outcome.ts'

/**
 * Key of the last loaded scene's version in the settings. It is stored, like the scene's id, because the scene stays in
 * VTube Studio when the launcher quits.
 */
const loadedVersionKey = 'item_scene_loaded_version'

export interface SceneRequest {
  /** A workflow step, or a resource in that form. A scene in the step takes precedence over the members below. */
  readonly step?: unknown
  readonly itemSceneConfig?: unknown
  readonly itemSceneBindings?: unknown
  /** Asked after waiting for other scenes. True skips the scene, for example because the workflow was stopped. */
  readonly isOver?: () => boolean
  /** True never reloads the model. The scene fails if the model lacks the hotkey for scenes. */
  readonly keepsModel?: boolean
}

/** Shows item scenes, one after the other, since they all use the same scene name in VTube Studio. */
export class ScenePlayer {
  readonly #panel: Panel
  readonly #onStageChange: () => void
  readonly #slot = new ExclusiveGate()
  /** The saved scene that the launcher loaded last. VTube Studio doesn't know: it gets all of them under one name. */
  #loadedId = readStored(loadedSceneKey)
  #loadedVersion = readStored(loadedVersionKey)

  constructor(panel: Panel, onStageChange: () => void) {
    this.#panel = panel
    this.#onStageChange = onStageChange
  }

  /** Settles when no scene is loading any more. Null if none is loading. */
  get loading(): Promise<void> | null {
    return this.#slot.pending > 0 ? this.#slot.idle() : null
  }

  /** Loads a scene. Never rejects; shows a warning if VTube Studio fails. */
  apply(sceneId = '', { step, isOver, keepsModel = false, ...fallback }: SceneRequest = {}): Promise<SceneOutcome> {
    return this.#slot.run(async () => {
      if (isOver?.()) return { success: false, reason: 'workflow_stopped' }
      const config = ItemSceneConfigProtocol.fromStep(step, fallback)
      const { reason } = ItemSceneConfigProtocol.validateRuntimeConfig(config)
      if (!config || reason) return withoutConfig(reason)
      try {
        const outcome = await this.#show(sceneId, config, keepsModel)
        if (outcome.success) this.#remember(sceneId, textOf(recordOf(config.template).templateSha256))
        this.#onStageChange()
        const warning = warningAbout(outcome)
        if (warning) showWarning(warning)
        return outcome
      } catch (error) {
        console.error('[CP-Items]', error)
        return { success: false, reason: 'capability_unavailable', error: errorText(error) }
      }
    })
  }

  /** Call this when the user has removed the scene. */
  forget(): void {
    this.#remember('', '')
  }

  #remember(sceneId: string, version: string): void {
    this.#loadedId = sceneId
    this.#loadedVersion = version
    writeStored(loadedSceneKey, sceneId)
    writeStored(loadedVersionKey, version)
  }

  /** Returns true if viewers see a version of the scene that the launcher has loaded before it was saved again. */
  isOutdated({ sceneKey, templateSha256 }: ItemSceneRecord, onStage: readonly SceneOnStage[]): boolean {
    const isLoaded = sceneKey === this.#loadedId && onStage.some(({ name }) => name === sceneSlot.name)
    // A damaged scene has no version, and can only be removed
    return isLoaded && Boolean(this.#loadedVersion && templateSha256) && this.#loadedVersion !== templateSha256
  }

  /** Returns the layers of a saved scene that viewers see, whether the launcher or the user has loaded it. */
  layersOnStage({ sceneKey, name }: ItemSceneRecord, onStage: readonly SceneOnStage[]): readonly string[] {
    const isMeant = (scene: SceneOnStage) =>
      scene.name === name || (scene.name === sceneSlot.name && sceneKey === this.#loadedId)
    return onStage.filter(isMeant).flatMap(({ instanceIDs }) => instanceIDs)
  }

  /** Runs a function while no scene is loading. */
  whileIdle<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#slot.run(work)
  }

  /** Loads a scene. If the model lacks the hotkey for scenes, adds it and tries again, unless the model must stay. */
  async #show(sceneId: string, config: ItemSceneConfig, keepsModel: boolean): Promise<SceneOutcome> {
    const request = { sceneId, config, includeModelSpecific: config.includeModelSpecific }
    const outcome: SceneOutcome = await apiService.cpPrepareItemScene(request)
    if (outcome.success || keepsModel || outcome.reason !== 'toggle_item_scene_hotkey_required') return outcome
    const ready = await this.ensureRuntimeReady(config)
    return ready.success ? apiService.cpPrepareItemScene(request) : ready
  }

  /**
   * Adds the hotkey for scenes to the model, together with all other changes that need a reload of the model. Asks the
   * user first if VTube Studio would also restart, for a new background.
   */
  async ensureRuntimeReady(config: UnknownRecord): Promise<SceneOutcome> {
    const panel = this.#panel
    const patch = { ensure_item_scene_runtime: true, item_scene_config: config }
    try {
      const payload = { ...panel._buildModelConfigReloadPayload(), ...patch }
      const status = await panel.refreshModelConfigReloadState({ notifyTabs: true, payload })
      if (!status.success) return status
      const runtime = status.domains.itemSceneRuntime
      const isPending = status.needsReload || status.summary.needsApply || runtime?.needsReload || runtime?.needsRestart
      if (!isPending) return { success: true, ...{ skipped: true, statusBefore: status } }
      const mayApply = !restartsVts(status) || (await askBeforeRestart('newBackground'))
      if (!mayApply) return { success: false, cancelled: true }
      return await panel.applyUnifiedModelConfigReload({
        reloadWait: 4.5,
        rerenderShell: true,
        rerenderActiveTab: false,
        notifyTabs: true,
        reason: 'item-scene-runtime-ready',
        statusBefore: status,
        payloadPatch: patch,
      })
    } catch (error) {
      return { success: false, reason: 'runtime_prepare_failed', error: errorText(error) }
    }
  }
}

function withoutConfig(error: string): SceneOutcome & { readonly capability: string } {
  return { success: false, reason: 'missing_item_scene_config', capability: sceneCapability, error }
}
