import { html, nothing, type TemplateResult } from 'lit-html'
import type { AnyAnswer } from '../../../../shared/results.ts'
import type { ProgressMessage } from '../../../bridge/events.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { icon } from '../../components/icon.ts'
import { showView } from '../../components/show-view.ts'
import { pageContainer } from '../../js/page-containers.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { closeToasts, showToast } from '../../utils/toast.ts'
import { type VtsProblem, vtsProblemBar } from '../../vts-away/vts-away.ts'
import { startVts } from '../control-panel/live/readiness.ts'
import { bindCardButtons } from './card-buttons.ts'
import type { Entries } from './catalog-cache.ts'
import { CurrentLaunch } from './current-launch.ts'
import { downloadStats } from './download-stats.ts'
import { findModelAgain } from './launch-decisions.ts'
import type { LaunchedModel, LaunchPage } from './launch-page.ts'
import { modelsLaunchModel } from './launch-sequence.ts'
import { isKnownToVts, LiveModelWatch } from './live-model.ts'
import { type ListContent, ModelList } from './model-list.ts'
import { modelsShowVfsFailureDialog } from './models-failures.ts'
import { startVfsHealthCheck, stopVfsHealthCheck, type Timer } from './models-health.ts'
import { modelsLoadVtsPath, modelsRefreshModels, modelsSelectVtsDirectory, type RefreshResult } from './models-state.ts'
import { type Percent, ProgressBox, type Task } from './progress-box.ts'
import { modelsResetAll, modelsResetModelCache, modelsRestorePrevious } from './reset.ts'
import { modelsPromptV1V2Coexist } from './v1-coexistence.ts'
import { offerToRestoreAfterV1 } from './v1-return.ts'
import './launch.css'
import './models.css'

type ModelsPageElements = Readonly<
  Record<'modelList' | 'vtsPathDisplay' | 'btnSelectVts' | 'btnRefresh' | 'btnReset', HTMLElement>
> &
  ProgressBox['elements']

/**
 * Shows the models of the VTube Studio folder and launches them. This class holds the state; the modules beside it do
 * the work and get the page as an argument.
 */
export class ModelsPage implements LaunchPage {
  /** The VTube Studio folder in use. */
  vtsPath: string | null = null
  models: Entries = []
  /** The folder that `models` belong to. */
  modelsFolder: string | null = null
  /** False until the first scan of the folder has ended or a stored list is shown. */
  hasScanned = false
  /** Why the last scan failed; empty if it succeeded. */
  scanFailure = ''
  _initialized = false
  _refreshedOnLoad = false
  /** Number of the newest scan. Older scans must not change the list. */
  _modelsRequestToken = 0
  _vfsHealthCheckDelayTimer: Timer | null = null
  _vfsHealthCheckTimer: Timer | null = null
  _vfsHealthCheckWarned = false
  _vfsHealthCheckInFlight = false
  /** True once the user was asked whether to use the V1 launcher. */
  _v1v2PromptShown = false
  /** Undefined until `init` has run, like `elements`. */
  progress!: ProgressBox
  elements!: ModelsPageElements
  #list!: ModelList
  #redrawView = () => {}
  readonly #liveModel = new LiveModelWatch(() => this.renderModelList())
  readonly #launch = new CurrentLaunch(() => this.renderModelList())
  #scansRunning = 0
  /** No launch can begin during a reset, even if the user has closed the progress box. */
  #isResetting = false

  get _launchPromise(): Promise<unknown> | null {
    return this.#launch.promise
  }

  /** True while a launch or a reset uses the progress box. */
  get isBusy(): boolean {
    return this.#launch.running || this.#isResetting
  }

  /** The shell calls this on every switch to the page. Only the first call does anything. */
  async init(): Promise<void> {
    if (this._initialized) return
    this._initialized = true
    this.#draw()
    this.bindEvents()
    // The shell has just been rendered; the cards get a frame of their own
    await new Promise(resolve => requestIdleCallback(resolve, { timeout: 50 }))
    try {
      await modelsLoadVtsPath(this)
    } catch (error) {
      console.warn('[Models]', error)
    }
    if (this.vtsPath && !this._refreshedOnLoad) await this.refreshModels()
    void this._maybePromptV1V2Coexist()
    // Polls even while VTube Studio is closed, since the user may start it
    if (isKnownToVts() && !this.#launch.running) this.#liveModel.follow()
  }

  #draw(): void {
    const container = pageContainer('models')
    this.#redrawView = showView(container, () => this.#view(), 'window')
    this.#liveModel.watchWhileVisible(container)
    this.progress = new ProgressBox()
    const find = (id: string) => container.querySelector(`#${id}`) as HTMLElement
    this.elements = {
      modelList: find('model-list'),
      vtsPathDisplay: find('vts-path'),
      btnSelectVts: find('btn-select-vts'),
      btnRefresh: find('btn-refresh'),
      btnReset: find('btn-reset'),
      ...this.progress.elements,
    }
    this.#list = new ModelList(this.elements.modelList, {
      selectFolder: () => void this.selectVtsDirectory(),
      refresh: () => void this.refreshModels(),
    })
  }

  /** True when no VTube Studio folder was found or chosen. Buttons that need one are disabled. */
  get isVtsMissing(): boolean {
    return this.hasScanned && !this.vtsPath
  }

  async _maybePromptV1V2Coexist(): Promise<void> {
    if (this.#launch.running) return
    try {
      if (!(await modelsPromptV1V2Coexist(this))) await offerToRestoreAfterV1(this)
    } catch (error) {
      console.warn('[Models] V1/V2 coexist prompt skipped:', error)
    }
  }

  bindEvents(): void {
    const { btnSelectVts, btnRefresh, btnReset } = this.elements
    btnSelectVts.addEventListener('click', () => this.selectVtsDirectory())
    btnRefresh.addEventListener('click', () => this.refreshModels())
    btnReset.addEventListener('click', () => this.resetModels())
    bindCardButtons(this)
    apiService.onProgress(event => {
      if (!this.shouldHandleProgress(event)) return
      this.updateProgress(event.message, event.percent, downloadStats(event), event.key)
    })
    window.addEventListener('languageChanged', () => this.renderModelList())
  }

  shouldHandleProgress(event: ProgressMessage | undefined): event is ProgressMessage & { readonly message: string } {
    return Boolean(event?.message) && progressScopes.includes(String(event?.scope ?? '').trim())
  }

  async selectVtsDirectory(): Promise<void> {
    await modelsSelectVtsDirectory(this)
    void this._maybePromptV1V2Coexist()
  }

  /** Starts VTube Studio, or lets the user choose its folder. */
  helpVts(problem: VtsProblem): Promise<void> {
    return problem === 'missing' ? this.selectVtsDirectory() : startVts()
  }

  updateVtsPathDisplay(): void {
    this.#redrawView()
    if (this.vtsPath) closeToasts(i18n.t('models.pleaseSetVts'))
  }

  async refreshModels(): Promise<RefreshResult | undefined> {
    this.#countScans(1)
    try {
      return await modelsRefreshModels(this)
    } finally {
      this.#countScans(-1)
    }
  }

  renderModelList(): void {
    this.#redrawView()
    this.#list.draw(this.#content())
  }

  /** Launches the model at this path. While a launch runs, every call returns its result, even for another model. */
  launchModel(path: string): Promise<unknown> {
    if (this.#isResetting) return Promise.resolve(this.progress.reopen())
    if (!(this.#launch.isOf(path) && this.progress.reopen())) this.namesRunningWork()
    return this._runLaunchOnce(() => modelsLaunchModel(this, path), findModelAgain(this.models, path))
  }

  _runLaunchOnce(operation: () => Promise<unknown>, entry?: ModelCatalogEntry): Promise<unknown> {
    if (this.#launch.running) console.log('[Models] Reusing the active model launch flow')
    return this.#launch.run(() => this.#changeLiveModel(operation), entry)
  }

  /**
   * Call this before work that can't run beside a launch or a reset. True while one runs; the user is told about it.
   */
  namesRunningWork(): boolean {
    const { running, modelName: model } = this.#launch
    if (running) showToast(i18n.t('launch.stillRunning', { model }))
    else if (this.#isResetting) this.progress.reopen()
    return this.isBusy
  }

  resetModelCache(modelName: string): Promise<void> {
    return this.#reset(() => modelsResetModelCache(this, modelName))
  }

  resetModels(): Promise<void> {
    return this.#reset(() => modelsResetAll(this))
  }

  restorePreviousModels(options: { readonly skipConfirmation?: boolean } = {}): Promise<void> {
    return this.#reset(() => modelsRestorePrevious(this, options))
  }

  modelSwitched(): void {
    this.#launch.setLoaded()
    this.#liveModel.follow()
  }

  showProgress(text: string, percent: Percent, task?: Task): void {
    if (!task) this.#launch.tryAgain()
    this.progress.show(text, percent, task ?? this.#launch.task)
  }

  updateProgress(text: string, percent?: number, stats?: string, key?: string): void {
    const wasAsking = this.progress.isAsking
    this.progress.update(text, percent, stats, key)
    if (this.progress.isAsking !== wasAsking) this.renderModelList()
  }

  hideProgress(): void {
    this.progress.hide()
    this.#launch.endStageWork()
  }

  startVfsHealthCheck(driveLetter: string): void {
    startVfsHealthCheck(this, driveLetter)
  }

  stopVfsHealthCheck(): void {
    stopVfsHealthCheck(this)
  }

  _showVfsFailureDialog(result: AnyAnswer, isGlobal: boolean, launched?: LaunchedModel): Promise<void> {
    return modelsShowVfsFailureDialog(this, result, isGlobal, launched)
  }

  #content(): ListContent {
    const { models, hasScanned, scanFailure, vtsPath } = this
    if (!hasScanned) return { show: 'scanning' }
    if (!vtsPath) return { show: 'no-folder' }
    if (models.length > 0) {
      const stage = { live: this.#liveModel.current, launch: this.#launch.state(this.progress.isAsking) }
      return { show: 'models', models, stage }
    }
    return scanFailure ? { show: 'failure', reason: scanFailure } : { show: 'nothing' }
  }

  #view(): TemplateResult {
    const { isVtsMissing: isMissing, vtsPath: folder } = this
    const { closedReason } = this.#liveModel
    return html`
      ${closedReason ? vtsProblemBar(closedReason, () => void this.helpVts(closedReason)) : nothing}
      <header class="page-header has-subline">
        <h1 class="page-title">${i18n.t('models.pageTitle')}</h1>
        <div class="page-subline">
          <span id="vts-path" title=${folder ?? ''}>${i18n.t('models.vtsPath')}: ${folder || i18n.t('models.vtsNotSet')}</span>
          <button class="link" id="btn-select-vts" type="button" ?hidden=${isMissing}>${i18n.t('models.selectVts')}</button>
        </div>
        <div class="action-bar">
          <button class="btn btn-ghost" id="btn-refresh" type="button" title=${i18n.t('models.refresh')} ?disabled=${isMissing}>
            ${icon('refresh-cw', '🔄')}${i18n.t('models.refresh')}
          </button>
          <button class="btn btn-ghost" id="btn-reset" type="button" title=${i18n.t('models.resetAll')} ?disabled=${isMissing}>
            ${icon('eraser', '↻')}${i18n.t('models.resetAll')}
          </button>
          <button class="btn btn-primary" id="btn-enter-cp" type="button" ?disabled=${isMissing}>
            ${icon('sliders-horizontal', '🎛️')}${i18n.t('cp.enterBtn')}
          </button>
        </div>
      </header>
      <div id="model-list"></div>
    `
  }

  #countScans(change: 1 | -1): void {
    this.#scansRunning += change
    this.elements.btnRefresh.ariaBusy = String(this.#scansRunning > 0)
  }

  /** Runs a reset unless a launch runs, whose files the reset would delete. */
  async #reset(reset: () => Promise<void>): Promise<void> {
    if (this.namesRunningWork()) return
    this.#isResetting = true
    try {
      await this.#changeLiveModel(reset)
    } finally {
      this.#isResetting = false
    }
  }

  /** Stops polling VTube Studio during the operation, which needs the connection, and polls again afterwards. */
  async #changeLiveModel<Answer>(operation: () => Promise<Answer>): Promise<Answer> {
    this.#liveModel.pause()
    try {
      return await operation()
    } finally {
      this.#liveModel.resume()
    }
  }
}

/** Scopes of the progress events that belong into the progress box. Downloads show their own. */
const progressScopes = ['', 'model', 'models', 'vfs', 'encrypted_model', 'encrypted_runtime']

export const modelsPage = new ModelsPage()
