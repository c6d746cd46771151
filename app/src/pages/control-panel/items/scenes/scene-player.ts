import { ExclusiveGate } from '../../../../../../shared/async/exclusive-gate.ts'
import type { UnknownRecord } from '../../../../../../shared/records.ts'
import { errorText, type Result } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { showWarning } from '../../../../utils/toast.ts'
import type { Panel } from '../../panel.ts'
import { type ItemSceneConfig, ItemSceneConfigProtocol, sceneCapability } from './scene-config.ts'
import { type SceneOutcome, warningAbout } from './scene-outcome.ts'

export interface SceneWish {
  /** Of a workflow, or a resource in its shape. Its own scene counts before the members below. */
  readonly step?: unknown
  readonly itemSceneConfig?: unknown
  readonly itemSceneBindings?: unknown
  /** True when nobody wants it any more. It may have waited long for its turn. */
  readonly isOver?: () => boolean
}

/** Shows item scenes. VTube Studio has one place for them, so all who want one wait for each other. */
export class ScenePlayer {
  readonly #panel: Panel
  readonly #onStageChange: () => void
  readonly #slot = new ExclusiveGate()

  constructor(panel: Panel, onStageChange: () => void) {
    this.#panel = panel
    this.#onStageChange = onStageChange
  }

  /** Settles when no scene is on its way any more; null if none is. */
  get coming(): Promise<void> | null {
    return this.#slot.pending > 0 ? this.#slot.idle() : null
  }

  /** Never rejects. A warning tells what went wrong in VTube Studio. */
  apply(sceneId = '', { step, isOver, ...fallback }: SceneWish = {}): Promise<SceneOutcome> {
    return this.#slot.run(async () => {
      if (isOver?.()) return { success: false, reason: 'workflow_stopped' }
      const config = ItemSceneConfigProtocol.fromStep(step, fallback)
      const { reason } = ItemSceneConfigProtocol.validateRuntimeConfig(config)
      if (!config || reason) return withoutConfig(reason)
      try {
        const outcome = await this.#show(sceneId, config)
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

  /** No scene comes while it runs. */
  between<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#slot.run(work)
  }

  /** The first try never changes the model. Where the model lacks the key that shows scenes, it gets one. */
  async #show(sceneId: string, config: ItemSceneConfig): Promise<SceneOutcome> {
    const wish = { sceneId, config, includeModelSpecific: config.includeModelSpecific }
    const outcome: SceneOutcome = await apiService.cpPrepareItemScene(wish)
    if (outcome.success || outcome.reason !== 'toggle_item_scene_hotkey_required') return outcome
    const ready = await this.ensureRuntimeReady(config)
    return ready.success ? apiService.cpPrepareItemScene(wish) : ready
  }

  /** Makes that key, together with everything else that waits for a reload of the model. */
  async ensureRuntimeReady(config: UnknownRecord): Promise<Result & { readonly reason?: string }> {
    const panel = this.#panel
    const patch = { ensure_item_scene_runtime: true, item_scene_config: config }
    try {
      const payload = { ...panel._buildModelConfigReloadPayload(), ...patch }
      const status = await panel.refreshModelConfigReloadState({ notifyTabs: true, payload })
      if (!status.success) return status
      const runtime = status.domains.itemSceneRuntime
      const isPending = status.needsReload || status.summary.needsApply || runtime?.needsReload || runtime?.needsRestart
      if (!isPending) return { success: true, ...{ skipped: true, statusBefore: status } }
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
