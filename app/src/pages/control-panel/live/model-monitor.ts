import { Poll } from '../../../../../shared/async/poll.ts'
import { isNobodyOnStage } from '../../../../../shared/results.ts'
import type { VtsChange } from '../../../../bridge/events.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { isVtsClosed } from '../../../services/late-answer.ts'
import { showSuccess } from '../../../utils/toast.ts'
import type { PanelParts } from '../panel-parts.ts'
import { reapplyModelStyles } from './model-styles-replay.ts'

/** Checks are rare, because all live requests share one connection and the panel knows its own changes anyway. */
const intervalMs = 10_000
/** A check that was skipped is repeated after this time. */
const checkMs = 1000

type MonitorParts = Pick<PanelParts, 'state' | 'registry' | 'screen' | 'guard' | 'context' | 'recovery'>

/**
 * Notices when the user closes VTube Studio or loads another model there. VTube Studio reports most changes itself, and
 * the regular checks find the others. The checks go on while the window is covered, because a new model needs its
 * colours.
 */
export class ModelMonitor {
  readonly #parts: MonitorParts
  readonly #poll = new Poll(checkMs, () => this.#checkWhenDue())
  #dueAt = 0
  /** True from the end of a connection until the next one. */
  #isDisconnected = false

  constructor(parts: MonitorParts) {
    this.#parts = parts
    apiService.onVtsChange(change => this.handleVtsChange(change))
  }

  start(): void {
    this.#dueAt = 0
    this.#poll.start()
  }

  stop(): void {
    this.#poll.stop()
  }

  handleVtsChange({ isConnected }: VtsChange): void {
    this.#isDisconnected = !isConnected
    this.#dueAt = 0
    this.#poll.lookNow()
  }

  async #checkWhenDue(): Promise<void> {
    if (this.#isDisconnected) await this.#detectVtsEnd()
    if (this.#isPaused || Date.now() < this.#dueAt) return
    // Timers can fire slightly early, and such a check must not be skipped
    this.#dueAt = Date.now() + intervalMs - checkMs / 2
    await this.#check()
  }

  /** Starts the recovery once VTube Studio has been closed, even while the regular checks pause. */
  async #detectVtsEnd(): Promise<void> {
    const { state, guard, recovery } = this.#parts
    const mayEnd = () => this.#isDisconnected && state.isActive && !guard.isApplying && !recovery.isRunning
    if (mayEnd() && (await isVtsClosed()) && mayEnd())
      recovery.start('vts-closed', { success: false, reason: 'connection' })
  }

  async #check(): Promise<void> {
    const { state, recovery } = this.#parts
    const before = state.currentModelId
    const answer = await apiService.cpGetCurrentModel()
    // Another request may have read a newer model meanwhile
    if (this.#isPaused || state.currentModelId !== before) return
    if (answer.success) this.#showLoadedModel(answer.model.modelID)
    else if (isNobodyOnStage(answer)) return this.#showLoadedModel('')
    // Use `start`, not `schedule`: long after a reload, a silent VTube Studio may well have been closed
    else return recovery.start('model-monitor-vts-unavailable', answer)
    state.currentModelId = answer.model.modelID
    if (before !== null && before !== state.currentModelId) await this.#applyModelChange(state.currentModelId)
  }

  /** True while the model is being read or changed, and while VTube Studio isn't expected to answer. */
  get #isPaused(): boolean {
    const { state, registry, guard, context, recovery } = this.#parts
    const isSwitching = registry.getTab('models')?._switching
    return !state.isActive || state.isLoading || isSwitching || guard.isApplying || context.isBusy || recovery.isRunning
  }

  /** Shows whether a model is loaded. Keeps the last model's data, since VTube Studio may only be reloading it. */
  #showLoadedModel(modelID: string): void {
    const { state, registry, screen } = this.#parts
    const isModelLive = modelID !== ''
    if (state.isModelLive === isModelLive) return
    state.isModelLive = isModelLive
    state.showsNoModel = !isModelLive
    registry.getTab('models')?.showOnStage(modelID)
    screen.drawFrame()
  }

  async #applyModelChange(modelID: string): Promise<void> {
    const { state, registry, context } = this.#parts
    for (const tab of registry.tabs) tab.onModelChanged()
    registry.getTab(state.currentTab)?.onDeactivate()
    await reapplyModelStyles('vts-manual-model-change', modelID)
    const { success } = await context.refresh('vts-manual-model-change')
    if (!state.isActive) return
    registry.getTab(state.currentTab)?.onActivate()
    if (success) showSuccess(i18n.t('cp.modelSwitchedAuto', { name: state.modelInfo?.modelName ?? '' }), 'stage')
  }
}
