import { errorText } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showError, showSuccess, showWarning } from '../../../../utils/toast.ts'
import type { TabResource } from '../../resource.ts'
import { downgradedLayers, type SceneOutcome } from './scene-outcome.ts'
import type { ScenePlayer } from './scene-player.ts'

interface SceneSource {
  readonly player: ScenePlayer
  /** Reads the saved scenes again. False if that failed. */
  refresh(): Promise<boolean>
  resolve(sceneId: string): TabResource | null
  /** Returns the ids of the scene's layers that viewers see. */
  layersOnStage(sceneId: string): readonly string[]
  /** Whether viewers see an older version of the scene than the saved one. */
  isOutdated(sceneId: string): boolean
  noteRemoved(layers: readonly string[]): void
  onChange(): void
}

/**
 * Loads an item scene when its card is clicked, one at a time, and removes it with a second click. A scene that was
 * changed since is loaded again.
 */
export class SceneRuns {
  readonly #source: SceneSource
  #running: { readonly sceneId: string; readonly outcome: Promise<SceneOutcome> } | null = null

  constructor(source: SceneSource) {
    this.#source = source
  }

  /** Id of the scene that is being loaded. */
  get sceneId(): string | null {
    return this.#running?.sceneId ?? null
  }

  get loading(): Promise<unknown> | null {
    return this.#running?.outcome ?? this.#source.player.loading
  }

  run(sceneId: string): Promise<SceneOutcome> {
    if (this.#running) {
      showWarning(i18n.t('cp.items.sceneApplying'))
      return this.#running.outcome
    }
    const outcome = this.#toggle(sceneId).finally(() => {
      this.#running = null
      this.#source.onChange()
    })
    this.#running = { sceneId, outcome }
    this.#source.onChange()
    return outcome
  }

  async #toggle(sceneId: string): Promise<SceneOutcome> {
    const { refresh, isOutdated, layersOnStage } = this.#source
    // The user may have saved the scene again in VTube Studio
    if (!(await refresh())) console.warn('[CP-Items] item scenes could not be read again; using those known')
    const layers = isOutdated(sceneId) ? [] : layersOnStage(sceneId)
    return layers.length > 0 ? this.#remove(layers) : this.#show(sceneId)
  }

  #remove(layers: readonly string[]): Promise<SceneOutcome> {
    const { player, noteRemoved } = this.#source
    return player.whileIdle(async () => {
      const answers = await Promise.all(layers.map(instanceId => apiService.cpUnloadItem({ instanceId })))
      noteRemoved(layers.filter((_layer, index) => answers[index]?.success))
      const failed = answers.find(({ success }) => !success)
      if (failed) showWarning([i18n.t('cp.itemUnloadFailed'), reasonOf(failed)].filter(Boolean).join(': '))
      else showSuccess(i18n.t('cp.items.sceneRemoved'), 'stage')
      return { success: !failed }
    })
  }

  async #show(sceneId: string): Promise<SceneOutcome> {
    const { player, resolve } = this.#source
    try {
      const scene = resolve(sceneId)
      if (!scene || scene.canTrigger === false) {
        showWarning(i18n.t('cp.items.sceneInvalid'))
        return { success: false, reason: 'invalid_item_scene' }
      }
      const { id, params = {}, meta = {} } = scene
      const outcome = await player.apply(id, { step: { targetId: id, resourceId: id, params, meta } })
      if (outcome.reason === 'missing_item_scene_config') showWarning(reasonOf(outcome))
      if (outcome.success && downgradedLayers(outcome) === 0) showSuccess(i18n.t('cp.items.sceneApplied'), 'stage')
      return outcome
    } catch (error) {
      const text = errorText(error) || i18n.t('cp.items.sceneApplyFailed')
      showError(text)
      return { success: false, reason: 'item_scene_apply_failed', error: text }
    }
  }
}
