import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import { delay } from '../../../../../shared/async/time-limit.ts'
import { type Answer, type AnyAnswer, failure, isNobodyOnStage, type Result } from '../../../../../shared/results.ts'
import type { HotkeyList } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { stage } from '../../../stage/stage.ts'
import type { ContextRefreshOptions, ModelWaitOptions, TabId } from '../panel.ts'
import type { PanelParts } from '../panel-parts.ts'
import type { PanelState } from '../panel-state.ts'
import { reapplyModelStyles } from './model-styles-replay.ts'

const pollMs = 500

const fullRefresh = { rerenderShell: true, rerenderActiveTab: true, notifyTabs: true, refreshConfigStatus: true }

type HotkeyAnswer = Answer<HotkeyList>
type ModelAnswer = Extract<HotkeyAnswer, { readonly success: true }>

type ContextParts = Pick<PanelParts, 'state' | 'registry' | 'screen' | 'reload' | 'recovery'>

/** Reads the loaded model and its hotkeys from VTube Studio, and passes them to the tabs. */
export class LiveContext {
  readonly #parts: ContextParts
  readonly #flight = new SingleFlight<AnyAnswer>()
  #waiting = 0

  constructor(parts: ContextParts) {
    this.#parts = parts
  }

  /** True while the model is being read or waited for. */
  get isBusy(): boolean {
    return this.#flight.running || this.#waiting > 0
  }

  async refresh(reason = 'full-refresh'): Promise<AnyAnswer> {
    const isShared = this.#flight.running
    const answer = await this.refreshModelContext({ ...fullRefresh, showLoading: true, reason })
    // The shared request may have been made without drawing
    if (isShared) this.#parts.screen.drawTab()
    return answer
  }

  /** Loads the panel's data. Returns false if VTube Studio doesn't answer; then the next refresh shows the error. */
  async loadIfRunning(): Promise<boolean> {
    const answer = await apiService.cpGetHotkeys()
    if (answer.success) await this.#applyModel(answer, fullRefresh)
    else if (isNobodyOnStage(answer)) this.#applyNoModel(fullRefresh)
    else return false
    return true
  }

  /** Refreshes the panel's data. Callers share a refresh that is already running, even if their options differ. */
  refreshModelContext(options: ContextRefreshOptions = {}): Promise<AnyAnswer> {
    return this.#flight.run(() => this.#refreshOnce(options))
  }

  async #refreshOnce(options: ContextRefreshOptions): Promise<AnyAnswer> {
    const { screen } = this.#parts
    if (options.showLoading) screen.setLoading(true)
    try {
      const answer = await apiService.cpGetHotkeys()
      if (answer.success) await this.#applyModel(answer, options)
      else if (isNobodyOnStage(answer)) this.#applyNoModel(options)
      else this.#handleConnectionLoss('refresh-failed', answer, options)
      return { ...answer }
    } catch (error) {
      this.#handleConnectionLoss('refresh-exception', failure(error), options)
      throw error
    } finally {
      if (options.showLoading) screen.setLoading(false)
    }
  }

  async #applyModel(answer: ModelAnswer, options: ContextRefreshOptions): Promise<void> {
    const { state, screen } = this.#parts
    const { rerenderActiveTab, notifyTabs = true, refreshConfigStatus } = options
    this.#store(answer)
    const isOther = this.#storeModelId(answer)
    // Show the cards before the colours are applied
    const replay = isOther ? reapplyModelStyles('model-context-refresh', answer.model.modelID) : null
    if (rerenderActiveTab) screen.drawTab()
    if (notifyTabs) this.#notifyTabs(rerenderActiveTab ? state.currentTab : null)
    if (refreshConfigStatus) await this.#refreshConfigStatus(notifyTabs)
    await replay
  }

  #applyNoModel({ rerenderActiveTab }: ContextRefreshOptions): void {
    const { state, registry, screen } = this.#parts
    const noModel = { isModelLive: false, showsNoModel: true, modelInfo: null, hotkeys: [], currentModelId: '' }
    Object.assign(state, noModel satisfies Partial<PanelState>)
    registry.getTab('models')?.showOnStage('')
    screen.drawFrame()
    // Switch to the models tab only together with drawing it, since the current tab also gets the clicks
    if (!rerenderActiveTab) return
    // During a show, stay in its tab: the user stops it there, and the show may load a model itself
    if (state.currentTab !== 'models' && !stage.show) {
      registry.getTab(state.currentTab)?.onDeactivate()
      state.currentTab = 'models'
    }
    screen.drawTab()
  }

  #handleConnectionLoss(
    reason: string,
    failed: Result,
    { rerenderShell, rerenderActiveTab }: ContextRefreshOptions,
  ): void {
    const { screen, recovery } = this.#parts
    if (rerenderShell || rerenderActiveTab) {
      screen.showError(failed)
      // The error page promises to reconnect, so start the recovery even right after a reload
      recovery.start(reason, failed)
    } else recovery.schedule(reason, failed)
  }

  /** Waits until VTube Studio has loaded the expected model, or any model. Returns the last answer at the timeout. */
  async waitForModelContext(expectedModelId = '', options: ModelWaitOptions = {}): Promise<AnyAnswer> {
    this.#waiting += 1
    try {
      return await this.#waitForModel(expectedModelId, options)
    } finally {
      this.#waiting -= 1
    }
  }

  async #waitForModel(expectedModelId: string, options: ModelWaitOptions): Promise<AnyAnswer> {
    const { timeoutMs, reason = 'wait-model-context' } = options
    const deadline = Date.now() + Math.max(1000, Number(timeoutMs) || 12_000)
    let answer: HotkeyAnswer
    do {
      answer = await apiService.cpGetHotkeys()
      if (answer.success && answer.model.modelLoaded) {
        this.#store(answer)
        if (!expectedModelId || answer.model.modelID === expectedModelId) {
          await this.#applyAwaitedModel(answer, reason, options)
          return { ...answer }
        }
      }
      await delay(pollMs)
    } while (Date.now() < deadline)
    console.warn('[CP] the model did not come:', reason, expectedModelId, answer)
    return { ...answer }
  }

  async #applyAwaitedModel(answer: ModelAnswer, reason: string, options: ModelWaitOptions): Promise<void> {
    const { notifyTabs = true, refreshConfigStatus } = options
    try {
      this.#storeModelId(answer)
      // Apply the colours even if it is the same model, since a reload removes them
      await reapplyModelStyles(reason, answer.model.modelID)
      if (notifyTabs) this.#notifyTabs()
    } catch (error) {
      console.error('[CP] a tab failed to take over the model:', error)
    }
    if (refreshConfigStatus) await this.#refreshConfigStatus(notifyTabs)
  }

  /** Stores the loaded model and its hotkeys, and shows the model's name in the frame. */
  #store({ model, hotkeys }: ModelAnswer): void {
    const { state, screen } = this.#parts
    state.isModelLive = true
    state.showsNoModel = false
    state.modelInfo = { ...model }
    state.hotkeys = hotkeys.map(hotkey => ({ ...hotkey }))
    screen.drawFrame()
  }

  /** Stores the model's id. Returns true if another model was loaded before. */
  #storeModelId({ model }: ModelAnswer): boolean {
    const { state, registry } = this.#parts
    const before = state.currentModelId
    state.currentModelId = model.modelID || before
    if (before === null || before === state.currentModelId) return false
    for (const tab of registry.tabs) tab.onModelChanged()
    return true
  }

  #notifyTabs(drawn: TabId | null = null): void {
    const { registry } = this.#parts
    for (const id of registry.ids) if (id !== drawn) registry.getTab(id)?.onDataRefreshed()
  }

  async #refreshConfigStatus(notifyTabs: boolean): Promise<void> {
    try {
      await this.#parts.reload.refresh({ notifyTabs })
    } catch (error) {
      console.warn('[CP] model config reload status:', error)
    }
  }
}
