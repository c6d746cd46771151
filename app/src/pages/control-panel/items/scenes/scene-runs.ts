import { errorText } from '../../../../../../shared/results.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showError, showSuccess, showWarning } from '../../../../utils/toast.ts'
import type { TabResource } from '../../resource.ts'
import { downgradedLayers, type SceneOutcome } from './scene-outcome.ts'
import type { ScenePlayer } from './scene-player.ts'

interface SceneSource {
  readonly player: ScenePlayer
  /** Reads the saved scenes anew. False when that did not work. */
  refresh(): Promise<boolean>
  resolve(sceneId: string): TabResource | null
  onChange(): void
}

/** Clicks on the cards of scenes: one scene at a time comes on stage. */
export class SceneRuns {
  readonly #source: SceneSource
  #running: { readonly sceneId: string; readonly outcome: Promise<SceneOutcome> } | null = null

  constructor(source: SceneSource) {
    this.#source = source
  }

  /** The scene that is on its way. */
  get sceneId(): string | null {
    return this.#running?.sceneId ?? null
  }

  get coming(): Promise<unknown> | null {
    return this.#running?.outcome ?? this.#source.player.coming
  }

  run(sceneId: string): Promise<SceneOutcome> {
    if (this.#running) {
      showWarning(i18n.t('cp.items.sceneApplying'))
      return this.#running.outcome
    }
    const outcome = this.#show(sceneId).finally(() => {
      this.#running = null
      this.#source.onChange()
    })
    this.#running = { sceneId, outcome }
    this.#source.onChange()
    return outcome
  }

  async #show(sceneId: string): Promise<SceneOutcome> {
    const { player, refresh, resolve } = this.#source
    try {
      // The user may have saved the scene again in VTube Studio
      if (!(await refresh())) console.warn('[CP-Items] item scenes could not be read again; using those known')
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
