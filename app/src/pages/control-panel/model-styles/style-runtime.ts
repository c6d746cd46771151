import { ExclusiveGate } from '../../../../../shared/async/exclusive-gate.ts'
import type { Answer } from '../../../../../shared/results.ts'
import type { SyncedStyles } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { CP_MODEL_STYLE_STATE_KEY } from './style-record.ts'
import { cpBuildModelStyleSnapshot, type PersonalStyleSnapshot } from './style-snapshot.ts'

/** `skipped`: nothing was sent, because there are no colours or the live bridge already has them. */
export type StyleAnswer =
  | Answer<SyncedStyles>
  | {
      readonly success: true
      readonly skipped: true
      readonly reason: 'no_saved_model_styles' | 'already_synced'
      readonly status?: undefined
    }

interface StyleReplay {
  /** Sends the colours even if nothing has changed, and makes VTube Studio apply them again. */
  readonly force?: boolean
  /** Also removes the colours of workflows. */
  readonly clearPresetLayer?: boolean
}

/** Sends the user's saved colours again when the live bridge or VTube Studio may have lost them. */
export class CPModelStyleRuntime {
  /** The colours that the live bridge has, as JSON text. */
  _lastFingerprint = ''
  _syncPromise: Promise<StyleAnswer> | null = null
  readonly #gate = new ExclusiveGate()

  /** Sends the saved colours. Without `force`, simultaneous calls share one request. */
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
    // Read the colours only now, since the user may have changed them while this request was waiting
    const snapshot = this._readSnapshot()
    const fingerprint = JSON.stringify(snapshot)
    if (!force && snapshot.groups.length === 0) return { ...skipped, reason: 'no_saved_model_styles' }
    if (!force && fingerprint === this._lastFingerprint) return { ...skipped, reason: 'already_synced' }
    const options = { ...(clearPresetLayer && { clearPresetLayer }), ...((force || clearPresetLayer) && forced) }
    const answer = await apiService.cpModelStyleSync({ ...snapshot, ...options })
    if (answer.success) this._lastFingerprint = fingerprint
    return answer
  }

  /** Colours a model that was just loaded, since VTube Studio removes all tints when it loads a model. */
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

  /** Call this when another module has sent these colours to the live bridge. */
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
// Wait until the page has started
setTimeout(() => {
  modelStyleRuntime
    .syncSaved()
    .catch(error => console.warn('[ModelStyles] initial saved-state sync failed:', error.message))
})
