import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import { delay } from '../../../../../shared/async/time-limit.ts'
import { type Answer, type AnyAnswer, failure, isNobodyOnStage, type Result } from '../../../../../shared/results.ts'
import type { HotkeyList } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { stage } from '../../../stage/stage.ts'
import type { ContextRefreshOptions, ModelWaitOptions, TabId } from '../panel.ts'
import type { PanelParts } from '../panel-parts.ts'
import { reapplyModelStyles } from './model-styles-replay.ts'

const lookAgainMs = 500

const everything = { rerenderShell: true, rerenderActiveTab: true, notifyTabs: true, refreshConfigStatus: true }

type HotkeyAnswer = Answer<HotkeyList>
type ModelAnswer = Extract<HotkeyAnswer, { readonly success: true }>

type ContextParts = Pick<PanelParts, 'state' | 'registry' | 'screen' | 'reload' | 'recovery'>

/** Reads which model VTube Studio shows and what it can do, and tells the tabs. */
export class LiveContext {
  readonly #parts: ContextParts
  readonly #flight = new SingleFlight<AnyAnswer>()
  #waiting = 0

  constructor(parts: ContextParts) {
    this.#parts = parts
  }

  /** Somebody is reading the model, or waits for one. */
  get isBusy(): boolean {
    return this.#flight.running || this.#waiting > 0
  }

  async refresh(reason = 'full-refresh'): Promise<AnyAnswer> {
    const isShared = this.#flight.running
    const answer = await this.refreshModelContext({ ...everything, showLoading: true, reason })
    // The one that was on its way may only have read
    if (isShared) this.#parts.screen.drawTab()
    return answer
  }

  /** True when VTube Studio answers. If not, the next refresh tells the user. */
  async lookFirst(): Promise<boolean> {
    const answer = await apiService.cpGetHotkeys()
    if (answer.success) await this.#takeOver(answer, everything)
    else if (isNobodyOnStage(answer)) this.#takeOverEmptyStage(everything)
    else return false
    return true
  }

  /** Callers who come while a refresh runs share it, whatever their own options are. */
  refreshModelContext(options: ContextRefreshOptions = {}): Promise<AnyAnswer> {
    return this.#flight.run(() => this.#refreshOnce(options))
  }

  async #refreshOnce(options: ContextRefreshOptions): Promise<AnyAnswer> {
    const { screen } = this.#parts
    if (options.showLoading) screen.setLoading(true)
    try {
      const answer = await apiService.cpGetHotkeys()
      if (answer.success) await this.#takeOver(answer, options)
      else if (isNobodyOnStage(answer)) this.#takeOverEmptyStage(options)
      else this.#lose('refresh-failed', answer, options)
      return { ...answer }
    } catch (error) {
      this.#lose('refresh-exception', failure(error), options)
      throw error
    } finally {
      if (options.showLoading) screen.setLoading(false)
    }
  }

  async #takeOver(answer: ModelAnswer, options: ContextRefreshOptions): Promise<void> {
    const { state, screen } = this.#parts
    const { rerenderActiveTab, notifyTabs = true, refreshConfigStatus } = options
    this.#store(answer)
    const isOther = this.#noteModel(answer)
    // The cards need not wait for the colours
    const replay = isOther ? reapplyModelStyles('model-context-refresh', answer.model.modelID) : null
    if (rerenderActiveTab) screen.drawTab()
    if (notifyTabs) this.#tellTabs(rerenderActiveTab ? state.currentTab : null)
    if (refreshConfigStatus) await this.#refreshConfigStatus(notifyTabs)
    await replay
  }

  #takeOverEmptyStage({ rerenderActiveTab }: ContextRefreshOptions): void {
    const { state, registry, screen } = this.#parts
    Object.assign(state, { isModelLive: false, isStageEmpty: true, modelInfo: null, hotkeys: [], currentModelId: '' })
    registry.getTab('models')?.showOnStage('')
    screen.drawFrame()
    // The tab on screen is the one that gets the clicks, so it changes only when it is drawn
    if (!rerenderActiveTab) return
    // What plays is ended where it was started, and may bring a model itself
    if (state.currentTab !== 'models' && !stage.show) {
      registry.getTab(state.currentTab)?.onDeactivate()
      state.currentTab = 'models'
    }
    screen.drawTab()
  }

  #lose(reason: string, failed: Result, { rerenderShell, rerenderActiveTab }: ContextRefreshOptions): void {
    const { screen, recovery } = this.#parts
    if (rerenderShell || rerenderActiveTab) {
      screen.showError(failed)
      // It promises to come back by itself, also right after the model was loaded anew
      recovery.start(reason, failed)
    } else recovery.schedule(reason, failed)
  }

  /** Waits until VTube Studio shows the expected model, or any. When the time is over it gives the last answer. */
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
          await this.#takeOverAwaited(answer, reason, options)
          return { ...answer }
        }
      }
      await delay(lookAgainMs)
    } while (Date.now() < deadline)
    console.warn('[CP] the model did not come:', reason, expectedModelId, answer)
    return { ...answer }
  }

  async #takeOverAwaited(answer: ModelAnswer, reason: string, options: ModelWaitOptions): Promise<void> {
    const { notifyTabs = true, refreshConfigStatus } = options
    try {
      this.#noteModel(answer)
      // Also for the same model: it was loaded anew, without its colours
      await reapplyModelStyles(reason, answer.model.modelID)
      if (notifyTabs) this.#tellTabs()
    } catch (error) {
      console.error('[CP] a tab failed to take over the model:', error)
    }
    if (refreshConfigStatus) await this.#refreshConfigStatus(notifyTabs)
  }

  /** Whoever asked, the frame tells at once whom viewers see. */
  #store({ model, hotkeys }: ModelAnswer): void {
    const { state, screen } = this.#parts
    state.isModelLive = true
    state.isStageEmpty = false
    state.modelInfo = { ...model }
    state.hotkeys = hotkeys.map(hotkey => ({ ...hotkey }))
    screen.drawFrame()
  }

  /** True when another model was known before. */
  #noteModel({ model }: ModelAnswer): boolean {
    const { state, registry } = this.#parts
    const before = state.currentModelId
    state.currentModelId = model.modelID || before
    if (before === null || before === state.currentModelId) return false
    for (const tab of registry.tabs) tab.onModelChanged()
    return true
  }

  #tellTabs(drawn: TabId | null = null): void {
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
