import { html, render } from 'lit-html'
import type { ProgressMessage } from '../../../bridge/events.ts'
import type { BackendResult } from '../../../bridge/models.ts'
import { SingleFlight } from '../../../shared/async/single-flight.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showToast } from '../../utils/toast.ts'
import type { LaunchPage } from './launch-page.ts'
import { findLiveEntry, LiveModelWatch } from './live-model.ts'
import { ModelCatalogue, type RefreshResult } from './model-catalogue.ts'
import { type ListContent, ModelList } from './model-list.ts'
import { modelsActions } from './models-actions.ts'
import { modelsShowVfsFailureDialog } from './models-failures.ts'
import { DriveWatch } from './models-health.ts'
import { neighbours } from './neighbours.ts'
import { ProgressBox } from './progress-box.ts'

/** Shows the models of the VTube Studio folder and puts the chosen one on stage. */
export class ModelsPage extends ModelCatalogue implements LaunchPage {
  readonly elements
  readonly #list: ModelList
  readonly #progress = new ProgressBox()
  readonly #driveWatch = new DriveWatch()
  readonly #liveModel: LiveModelWatch
  /** Launches and resets: one at a time, whichever model they are for. */
  readonly #work = new SingleFlight<unknown>()
  #scansRunning = 0
  #isStarted = false

  constructor() {
    super()
    const container = document.getElementById('page-models') as HTMLElement
    render(frame, container)
    const find = (id: string) => container.querySelector(`#${id}`) as HTMLElement
    this.elements = {
      modelList: find('model-list'),
      vtsPathDisplay: find('vts-path'),
      btnSelectVts: find('btn-select-vts'),
      btnRefresh: find('btn-refresh'),
      btnReset: find('btn-reset'),
      modalProgress: this.#progress.modal,
      progressFill: this.#progress.fill,
      progressText: this.#progress.text,
    }
    this.#list = new ModelList(this.elements.modelList, {
      selectFolder: () => void this.selectVtsDirectory(),
      refresh: () => void this.refreshModels(),
    })
    const isVisible = () => !document.hidden && container.offsetParent !== null
    this.#liveModel = new LiveModelWatch(isVisible, () => this.renderModelList())
  }

  /** Runs once; the shell calls it on every switch to the page. */
  async init(): Promise<void> {
    if (this.#isStarted) return
    this.#isStarted = true
    this.bindEvents()
    this.updateVtsPathDisplay()
    this.renderModelList()
    try {
      await this.loadVtsPath()
    } catch (error) {
      console.warn('[Models]', error)
      await this.refreshModels()
    }
    void this._maybePromptV1V2Coexist()
    void this.#followLiveModelFromStart()
  }

  bindEvents(): void {
    const { btnSelectVts, btnRefresh, btnReset, modelList } = this.elements
    btnSelectVts.addEventListener('click', () => this.selectVtsDirectory())
    btnRefresh.addEventListener('click', () => this.refreshModels())
    btnReset.addEventListener('click', () => this.resetModels())
    modelList.addEventListener('click', event => {
      const button = (event.target as Element).closest<HTMLElement>('.btn-launch, .btn-reset')
      if (button?.dataset.path !== undefined) void this.launchModel(button.dataset.path)
      if (button?.dataset.model !== undefined) void this.resetModelCache(button.dataset.model)
    })
    apiService.onProgress(event => {
      if (this.shouldHandleProgress(event)) this.#progress.report(event.message, event.percent)
    })
    window.addEventListener('languageChanged', () => {
      this.updateVtsPathDisplay()
      this.renderModelList()
    })
  }

  shouldHandleProgress(event: ProgressMessage | undefined): event is ProgressMessage & { readonly message: string } {
    return Boolean(event?.message) && progressScopes.includes(String(event?.scope ?? '').trim())
  }

  override async selectVtsDirectory(): Promise<void> {
    await super.selectVtsDirectory()
    void this._maybePromptV1V2Coexist()
  }

  updateVtsPathDisplay(): void {
    const { vtsPathDisplay } = this.elements
    const folder = this.vtsPath || `${i18n.t('models.vtsNotSet')} ${i18n.t('models.selectHint')}`
    vtsPathDisplay.textContent = `${i18n.t('models.vtsPath')}: ${folder}`
    vtsPathDisplay.title = this.vtsPath ?? ''
  }

  override async refreshModels(): Promise<RefreshResult | undefined> {
    this.#countScans(1)
    try {
      return await super.refreshModels()
    } finally {
      this.#countScans(-1)
    }
  }

  renderModelList(): void {
    this.#list.draw(this.#content())
  }

  /** While one runs, every further call gets its result, whichever model it names. */
  launchModel(path: string): Promise<unknown> {
    return this._runLaunchOnce(() => modelsActions.modelsLaunchModel(this, path))
  }

  _runLaunchOnce(operation: () => Promise<unknown>): Promise<unknown> {
    if (this.#work.running) {
      console.log('[Models] Reusing the active model launch flow')
      if (!this.#progress.reopen()) showToast(i18n.t('launch.stillRunning'))
    }
    return this.#work.run(async () => {
      this.#liveModel.pause()
      try {
        return await operation()
      } finally {
        this.#liveModel.resume()
      }
    })
  }

  resetModelCache(modelName: string): Promise<unknown> {
    return this._runLaunchOnce(() => modelsActions.modelsResetModelCache(this, modelName))
  }

  resetModels(): Promise<unknown> {
    return this._runLaunchOnce(() => modelsActions.modelsResetAll(this))
  }

  restorePreviousModels(): Promise<unknown> {
    return this._runLaunchOnce(() => modelsActions.modelsRestorePrevious(this))
  }

  modelSwitched(): void {
    this.#liveModel.follow()
  }

  showProgress(text: string, percent: number, title?: string): void {
    this.#progress.show(text, percent, title)
  }

  updateProgress(text: string, percent?: number, upTo?: number): void {
    this.#progress.update(text, percent, upTo)
  }

  hideProgress(): void {
    this.#progress.hide()
  }

  startVfsHealthCheck(driveLetter: string): void {
    this.#driveWatch.start(driveLetter)
  }

  stopVfsHealthCheck(): void {
    this.#driveWatch.stop()
  }

  _showVfsFailureDialog(result: BackendResult, isGlobal: boolean): Promise<void> {
    return modelsShowVfsFailureDialog(this, result, isGlobal)
  }

  async _maybePromptV1V2Coexist(): Promise<void> {
    try {
      await neighbours.modelsFailures?.modelsPromptV1V2Coexist?.(this)
    } catch (error) {
      console.warn('[Models] V1/V2 coexist prompt skipped:', error)
    }
  }

  #content(): ListContent {
    const { models, hasScanned, scanFailure, vtsPath } = this
    if (!hasScanned) return { show: 'scanning' }
    if (!vtsPath) return { show: 'no-folder' }
    if (models.length > 0) return { show: 'models', models, live: findLiveEntry(models, this.#liveModel.current) }
    return scanFailure ? { show: 'failure', reason: scanFailure } : { show: 'nothing' }
  }

  #countScans(change: 1 | -1): void {
    this.#scansRunning += change
    this.elements.btnRefresh.ariaBusy = String(this.#scansRunning > 0)
  }

  /** Before the first launch, looking would only make VTube Studio ask its user whether the launcher may. */
  async #followLiveModelFromStart(): Promise<void> {
    if (configService.getRecentModels().length === 0) return
    const { vts_running: isRunning } = await apiService.checkVtsRunning()
    if (isRunning && !this.#work.running) this.#liveModel.follow()
  }
}

/** Downloads report their progress elsewhere. */
const progressScopes = ['', 'model', 'models', 'vfs', 'encrypted_model', 'encrypted_runtime']

const frame = html`
  <header class="page-header">
    <div class="page-heading">
      <h1 class="page-title" data-i18n="models.pageTitle"></h1>
      <div class="page-subline">
        <span id="vts-path"></span>
        <button class="link" id="btn-select-vts" type="button" data-i18n="models.selectVts"></button>
      </div>
    </div>
    <div class="action-bar">
      <button class="btn btn-ghost" id="btn-refresh" type="button">
        <span class="icon">🔄</span><span data-i18n="models.refresh"></span>
      </button>
      <button class="btn btn-ghost" id="btn-reset" type="button">
        <span class="icon">↻</span><span data-i18n="models.resetAll"></span>
      </button>
      <button class="btn btn-primary" id="btn-enter-cp" type="button">
        <span class="icon">🎛️</span><span data-i18n="cp.enterBtn"></span>
      </button>
    </div>
  </header>
  <div id="model-list"></div>
`

export const modelsPage = new ModelsPage()
Object.assign(globalThis, { ModelsPage, modelsPage })
