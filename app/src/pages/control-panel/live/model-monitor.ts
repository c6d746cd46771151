import { Poll } from '../../../../../shared/async/poll.ts'
import { isNobodyOnStage } from '../../../../../shared/results.ts'
import type { VtsChange } from '../../../../bridge/events.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { isVtsClosed } from '../../../services/late-answer.ts'
import { tellsOfLostVts } from '../../../services/user-language.ts'
import { closeToasts, showSuccess } from '../../../utils/toast.ts'
import type { PanelParts } from '../panel-parts.ts'
import { reapplyModelStyles } from './model-styles-replay.ts'

/** The connection is shared with everything live, and the panel's own changes are taken over at once. */
const intervalMs = 10_000
/** A look that had to rest is made up for this soon. */
const checkMs = 1000

type MonitorParts = Pick<PanelParts, 'state' | 'registry' | 'screen' | 'guard' | 'context' | 'recovery'>

/**
 * Notices when the user changes the model in VTube Studio itself, or closes it. VTube Studio tells most of it, and the looks
 * find what it has not told. They do not rest while the window is covered: the new model needs its colours back.
 */
export class ModelMonitor {
  readonly #parts: MonitorParts
  readonly #poll = new Poll(checkMs, () => this.#lookWhenDue())
  #dueAt = 0
  /** The connection has ended, and there is no other yet. */
  #isCutOff = false

  constructor(parts: MonitorParts) {
    this.#parts = parts
    apiService.onVtsChange(change => this.hear(change))
  }

  start(): void {
    this.#dueAt = 0
    this.#poll.start()
  }

  stop(): void {
    this.#poll.stop()
  }

  hear({ isConnected }: VtsChange): void {
    this.#isCutOff = !isConnected
    this.#dueAt = 0
    this.#poll.lookNow()
  }

  async #lookWhenDue(): Promise<void> {
    if (this.#isCutOff) await this.#noticeEnd()
    if (this.#mustRest || Date.now() < this.#dueAt) return
    // Timers are not exact, and a check that comes a little early must not cost another one
    this.#dueAt = Date.now() + intervalMs - checkMs / 2
    await this.#look()
  }

  /** Whoever waits for a model keeps the looks back, but of a closed VTube Studio he waits in vain. */
  async #noticeEnd(): Promise<void> {
    const { state, guard, recovery } = this.#parts
    const mayEnd = () => this.#isCutOff && state.isActive && !guard.isApplying && !recovery.isRunning
    if (mayEnd() && (await isVtsClosed()) && mayEnd())
      recovery.start('vts-closed', { success: false, reason: 'connection' })
  }

  async #look(): Promise<void> {
    const { state, recovery } = this.#parts
    const before = state.currentModelId
    const answer = await apiService.cpGetCurrentModel()
    // Somebody may have read a newer model meanwhile
    if (this.#mustRest || state.currentModelId !== before) return
    if (answer.success) this.#noteStage(answer.model.modelID)
    else if (isNobodyOnStage(answer)) return this.#noteStage('')
    // The guard mutes long after an apply, when a silent VTube Studio may as well be closed
    else return recovery.start('model-monitor-vts-unavailable', answer)
    // It was only silent for a while
    closeToasts(tellsOfLostVts)
    state.currentModelId = answer.model.modelID
    if (before !== null && before !== state.currentModelId) await this.#takeOver(state.currentModelId)
  }

  /** Somebody else is reading or changing the model, or VTube Studio is expected to be silent. */
  get #mustRest(): boolean {
    const { state, registry, guard, context, recovery } = this.#parts
    const isSwitching = registry.getTab('models')?._switching
    return !state.isActive || state.isLoading || isSwitching || guard.isApplying || context.isBusy || recovery.isRunning
  }

  /** The panel keeps what it knows of the last model: VTube Studio may only be loading it anew. */
  #noteStage(modelID: string): void {
    const { state, registry, screen } = this.#parts
    const isModelLive = modelID !== ''
    if (state.isModelLive === isModelLive) return
    state.isModelLive = isModelLive
    state.isStageEmpty = !isModelLive
    registry.getTab('models')?.showOnStage(modelID)
    screen.drawFrame()
  }

  async #takeOver(modelID: string): Promise<void> {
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
