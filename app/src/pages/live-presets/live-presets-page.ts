import { SingleFlight } from '../../../../shared/async/single-flight.ts'
import type { LivePresetSummary, PackageSummary, StoragePlace } from '../../../bridge/live-presets.ts'
import { pageObjects } from '../../js/page-objects.ts'
import { stage } from '../../stage/stage.ts'
import type { Panel } from '../control-panel/panel.ts'
import { CPPlaybackCleanup } from '../control-panel/workflow/cleanup/playback-cleanup.ts'
import type { CPWorkflowTab } from '../control-panel/workflow/workflow-tab.ts'
import type { AssetRegistry } from './asset-registry.ts'
import { currentLivePresetModelIdentity, type ModelIdentity } from './calibration/model-on-stage.ts'
import { PresetCatalogue } from './catalogue.ts'
import type { DependencyInstallResult, InstallOptions } from './install/install-records.ts'
import { DependencyInstaller } from './install/installer.ts'
import { offerNewDownload } from './new-download.ts'
import type { PresetFitting, PresetsPageView, PresetsWork } from './page-parts.ts'
import { ModelConfigReadiness } from './readiness/model-config.ts'
import { RemoteSync } from './remote-sync.ts'
import { leftOnStage } from './show/left-on-stage.ts'
import { livePresetRuntimeKey, type PresetName } from './show/preset-key.ts'
import { PresetShow } from './show/preset-show.ts'
import { readPresetWorkflow } from './show/preset-workflows.ts'
import { StorageChoice } from './storage-choice.ts'
import { BackgroundWarmup } from './warmup/background-warmup.ts'

export interface PageSurroundings {
  readonly view: PresetsPageView
  readonly fitting: PresetFitting
}

/** The live presets as one page shows them: the launcher has one, and so has the control panel's tab. */
export class LivePresetsPage {
  readonly view: PresetsPageView
  readonly fitting: PresetFitting
  readonly catalogue: PresetCatalogue
  readonly storage: StorageChoice
  readonly sync: RemoteSync
  readonly #cp: Panel | null
  readonly #installer = new DependencyInstaller(() => this.cp)
  readonly #warmup: BackgroundWarmup
  readonly #show: PresetShow
  readonly #unwatch: () => void
  readonly #launcherWarmup = new SingleFlight<true | null>()

  /** The surroundings are made with the page, and may use it once it stands. */
  constructor(surround: (page: LivePresetsPage) => PageSurroundings, cp: Panel | null = null) {
    const { view, fitting } = surround(this)
    this.view = view
    this.fitting = fitting
    this.#cp = cp
    const work: PresetsWork = {
      installBackgrounds: presets => this.#installer.installLivePresetDependenciesForList(presets, ['backgrounds']),
      warmUpBackgrounds: () => this.#warmup.kickoffLocalBackgroundWarmup(),
    }
    this.catalogue = new PresetCatalogue(view, work)
    this.storage = new StorageChoice(this.catalogue, view)
    this.sync = new RemoteSync(this.catalogue, view, work, this.storage)
    this.#warmup = new BackgroundWarmup({
      presets: () => this.catalogue.livePresets,
      panel: () => this.cp,
      installer: this.#installer,
      onChange: () => view.render(),
    })
    this.#show = new PresetShow({
      view,
      fitting,
      installer: this.#installer,
      warmup: this.#warmup,
      readiness: new ModelConfigReadiness(() => this.ensureControlPanelRuntimeReady()),
      panel: () => this.ensureControlPanelRuntimeReady(),
      registry: () => this.catalogue.assetRegistry,
      offerNewDownload: (preset, lacks) => offerNewDownload(preset, lacks, this),
    })
    this.#unwatch = stage.watch(() => view.render())
  }

  /** What plays goes on. */
  destroy(): void {
    this.#unwatch()
    this.catalogue.destroy()
  }

  // The control panel

  get cp(): Panel {
    return this.#cp ?? pageObjects.controlPanelPage
  }

  /** Its tabs are there afterwards. It need not be shown. */
  async ensureControlPanelRuntimeReady(): Promise<Panel> {
    if (!this.cp._initialized) await this.cp.init({ skipRefresh: true })
    return this.cp
  }

  /** The cards tell what presets do for it. */
  get modelOnStage(): ModelIdentity {
    return currentLivePresetModelIdentity(this.cp)
  }

  async getWorkflowTab(): Promise<CPWorkflowTab | null> {
    return (await this.ensureControlPanelRuntimeReady()).getTab('workflow') ?? null
  }

  // One preset

  /** From one click to the end of the show. True when it has played to its end. */
  enableLivePreset(preset: LivePresetSummary): Promise<boolean> {
    return this.#show.enableLivePreset(preset)
  }

  /** The user may be about to click: the show begins sooner. */
  expectLivePreset(preset: LivePresetSummary): void {
    void readPresetWorkflow(preset).catch(() => {})
  }

  /** Ends all shows, also those that are being prepared, and clears the stage. */
  async deactivateLivePreset(): Promise<void> {
    stage.end()
    await CPPlaybackCleanup.run()
  }

  /** Ends this one and clears the stage, unless the next one has it. One that is being prepared comes after that. */
  async endLivePreset(preset: PresetName): Promise<void> {
    stage.end(livePresetRuntimeKey(preset))
    if (!stage.show) await CPPlaybackCleanup.run()
  }

  /** Leaves the stage as it is. False when nothing played. */
  stopLivePresetRuntime(): boolean {
    return stage.stop()
  }

  isLivePresetRunning(preset: PresetName): boolean {
    return stage.isPlaying(livePresetRuntimeKey(preset))
  }

  /** Its show has ended, and what it set up is still there. */
  isLivePresetActive(preset: PresetName): boolean {
    return stage.hasScene(livePresetRuntimeKey(preset))
  }

  isLivePresetActionBusy(preset: PresetName): boolean {
    return this.isLivePresetBackgroundPreparing() || stage.isPreparing(livePresetRuntimeKey(preset))
  }

  /** No preset can start meanwhile. */
  isLivePresetBackgroundPreparing(): boolean {
    return this.#warmup.isRunning || this.sync.isWarmingUp
  }

  installLivePresetDependencies(preset: LivePresetSummary, options?: InstallOptions): Promise<DependencyInstallResult> {
    return this.#installer.installLivePresetDependencies(preset, options)
  }

  // The start of the program

  /** Knows the presets before their page is opened, and fetches them when there are none. Never rejects. */
  warmupLauncherRuntime(): Promise<true | null> {
    return this.#launcherWarmup.run(() => this.#warmUpLauncher())
  }

  async #warmUpLauncher(): Promise<true | null> {
    try {
      const { list } = await this.catalogue._fetchLivePresetData()
      this.catalogue._applyLivePresetData(list)
      if (!this.catalogue.hasLocalOfficialPresets())
        await this.sync.autoSyncRemotePackages({ repairEmptyCatalog: true, force: true })
      return true
    } catch (error) {
      console.warn('[LivePreset] launcher warmup failed:', error)
      return null
    }
  }

  // For other pages

  get livePresets(): readonly LivePresetSummary[] {
    return this.catalogue.livePresets
  }

  /** All that have a card. */
  get shownPresets(): readonly LivePresetSummary[] {
    return [...this.livePresets, ...leftOnStage(this.livePresets)]
  }

  get packages(): readonly PackageSummary[] {
    return this.catalogue.packages
  }

  get remotePackages(): PresetCatalogue['remotePackages'] {
    return this.catalogue.remotePackages
  }

  get assetRegistry(): AssetRegistry {
    return this.catalogue.assetRegistry
  }

  get storageInfo(): StoragePlace | null {
    return this.catalogue.storageInfo
  }
}
