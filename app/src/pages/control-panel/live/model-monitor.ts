import { Poll } from '../../../../../shared/async/poll.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { showSuccess } from '../../../utils/toast.ts'
import type { PanelParts } from '../panel-parts.ts'
import { isNoModelResult } from './live-context.ts'
import { reapplyModelStyles } from './model-styles-replay.ts'

/** The connection is shared with everything live, and the panel's own changes are taken over at once. */
const intervalMs = 10_000

type MonitorParts = Pick<PanelParts, 'state' | 'registry' | 'screen' | 'guard' | 'context' | 'recovery'>

/**
 * Notices when the user changes the model in VTube Studio itself. It does not rest while the window is covered: the new
 * model needs its colours back.
 */
export class ModelMonitor {
  readonly #parts: MonitorParts
  readonly #poll = new Poll(intervalMs, () => this.#look())

  constructor(parts: MonitorParts) {
    this.#parts = parts
  }

  start(): void {
    this.#poll.start()
  }

  stop(): void {
    this.#poll.stop()
  }

  async #look(): Promise<void> {
    const { state, screen, recovery } = this.#parts
    if (this.#mustRest) return
    const answer = await apiService.cpGetCurrentModel()
    if (this.#mustRest) return
    if (state.isModelLive !== answer.success) {
      state.isModelLive = answer.success
      screen.drawFrame()
    }
    if (isNoModelResult(answer)) return
    if (!answer.success) {
      recovery.schedule('model-monitor-vts-unavailable', answer.error || answer.error_en || '')
      return
    }
    const before = state.currentModelId
    state.currentModelId = answer.model.modelID
    if (before !== null && before !== state.currentModelId) await this.#takeOver(state.currentModelId)
  }

  /** Somebody else is reading the model, or VTube Studio is expected to be silent. */
  get #mustRest(): boolean {
    const { state, guard, context, recovery } = this.#parts
    return !state.isActive || state.isLoading || guard.isApplying || context.isBusy || recovery.isRunning
  }

  async #takeOver(modelID: string): Promise<void> {
    const { state, registry, context } = this.#parts
    for (const tab of registry.tabs) tab.onModelChanged()
    registry.getTab(state.currentTab)?.onDeactivate()
    await reapplyModelStyles('vts-manual-model-change', modelID)
    await context.refresh('vts-manual-model-change')
    if (!state.isActive) return
    registry.getTab(state.currentTab)?.onActivate()
    showSuccess(i18n.t('cp.modelSwitchedAuto', { name: state.modelInfo?.modelName ?? '' }))
  }
}
