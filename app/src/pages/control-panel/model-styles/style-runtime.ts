import { ExclusiveGate } from '../../../../../shared/async/exclusive-gate.ts'
import type { Answer } from '../../../../../shared/results.ts'
import type { SyncedStyles } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { CP_MODEL_STYLE_STATE_KEY } from './style-record.ts'
import { cpBuildModelStyleSnapshot, type PersonalStyleSnapshot } from './style-snapshot.ts'

/** `skipped`, with its reason, where the live bridge has these colours already or there are none. */
export type StyleAnswer =
  | Answer<SyncedStyles>
  | {
      readonly success: true
      readonly skipped: true
      readonly reason: 'no_saved_model_styles' | 'already_synced'
      readonly status?: undefined
    }

interface StyleReplay {
  /** Sends them also when nothing has changed, and makes VTube Studio take them again. */
  readonly force?: boolean
  /** Takes back the colours of workflows in the same moment. */
  readonly clearPresetLayer?: boolean
}

/**
 * Gives the live bridge the user's saved colours whenever it or VTube Studio may have lost them, also while the tab was
 * never opened.
 */
export class CPModelStyleRuntime {
  /** What the live bridge has, as text. */
  _lastFingerprint = ''
  _syncPromise: Promise<StyleAnswer> | null = null
  readonly #gate = new ExclusiveGate()

  /** Who asks without force while one runs shares its outcome. */
  syncSaved({ force = false, clearPresetLayer = false }: StyleReplay = {}): Promise<StyleAnswer> {
    if (this._syncPromise && !force) return this._syncPromise
    const sync = this.#gate
      .run(() => this.#send(force, clearPresetLayer))
      .finally(() => {
        if (this._syncPromise === sync) this._syncPromise = null
      })
    this._syncPromise = sync
    return sync
  }

  async #send(force: boolean, clearPresetLayer: boolean): Promise<StyleAnswer> {
    // The user may have gone on while this one waited for its turn
    const snapshot = this._readSnapshot()
    const fingerprint = JSON.stringify(snapshot)
    if (!force && snapshot.groups.length === 0) return { ...skipped, reason: 'no_saved_model_styles' }
    if (!force && fingerprint === this._lastFingerprint) return { ...skipped, reason: 'already_synced' }
    const wishes = { ...(clearPresetLayer && { clearPresetLayer }), ...((force || clearPresetLayer) && forced) }
    const answer = await apiService.cpModelStyleSync({ ...snapshot, ...wishes })
    if (answer.success) this._lastFingerprint = fingerprint
    return answer
  }

  /** For a model that was just loaded, which VTube Studio shows without any colour of ours. */
  async reapply({
    reason = '',
    modelID = '',
  }: {
    readonly reason?: string
    readonly modelID?: string
  } = {}): Promise<StyleAnswer> {
    await this._syncPromise?.catch(() => {})
    const isKnown = JSON.stringify(this._readSnapshot()) === this._lastFingerprint
    return isKnown ? apiService.cpModelStyleReapply({ reason, modelID }) : this.syncSaved({ force: true })
  }

  /** The live bridge has just taken these from somebody else. */
  rememberSnapshot(snapshot: PersonalStyleSnapshot): void {
    this._lastFingerprint = JSON.stringify(snapshot)
  }

  _readSnapshot(): PersonalStyleSnapshot {
    return cpBuildModelStyleSnapshot(cpStateStore.getUi(CP_MODEL_STYLE_STATE_KEY))
  }
}

const skipped = { success: true, skipped: true } as const
const forced = { forceApply: true } as const

export const modelStyleRuntime = new CPModelStyleRuntime()
// Not in the way of what the page does first
setTimeout(() => {
  modelStyleRuntime
    .syncSaved()
    .catch(error => console.warn('[ModelStyles] initial saved-state sync failed:', error.message))
})
