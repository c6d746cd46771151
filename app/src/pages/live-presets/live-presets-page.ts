import { SingleFlight } from '../../../../shared/async/single-flight.ts'
import type { LivePresetSummary, PackageSummary, StoragePlace } from '../../../bridge/live-presets.ts'
import { pageObjects } from '../../js/page-objects.ts'
import { stage } from '../../stage/stage.ts'
import type { Panel } from '../control-panel/panel.ts'
import { CPPlaybackCleanup } from '../control-panel/workflow/cleanup/playback-cleanup.ts'
import type { CPWorkflowTab } from '../control-panel/workflow/workflow-tab.ts'
import type { AssetRegistry } from './asset-registry.ts'
import { currentLivePresetModelIdentity, type ModelIdentity } from './calibration/model-on-stage.ts'
import type { DependencyInstallResult, InstallOptions } from './install/install-records.ts'
import { DependencyInstaller } from './install/installer.ts'
import { offerNewDownload } from './new-download.ts'
import type { PresetAdjustment, PresetsPageView, PresetTasks } from './page-parts.ts'
import { PresetCatalog } from './preset-catalog.ts'
import { ModelConfigReadiness } from './readiness/model-config.ts'
import { RemoteSync } from './remote-sync.ts'
import { livePresetRuntimeKey, type PresetId } from './show/preset-key.ts'
import { PresetShow } from './show/preset-show.ts'
import { readPresetWorkflow } from './show/preset-workflows.ts'
import { removedPresetsInScene } from './show/removed-in-scene.ts'
import { StorageChoice } from './storage-choice.ts'
import { BackgroundWarmup } from './warmup/background-warmup.ts'

export interface PageParts {
  readonly view: PresetsPageView
  readonly fitting: PresetAdjustment
}

/** The live presets of one page. The launcher has such a page, and the control panel's tab has another. */
export class LivePresetsPage {
  readonly view: PresetsPageView
  readonly fitting: PresetAdjustment
  readonly catalogue: PresetCatalog
  readonly storage: StorageChoice
  readonly sync: RemoteSync
  readonly #cp: Panel | null
  readonly #installer = new DependencyInstaller(() => this.cp)
  readonly #warmup: BackgroundWarmup
  readonly #show: PresetShow
  readonly #stopWatching: () => void
  readonly #launcherWarmup = new SingleFlight<true | null>()

  /** `createParts` gets the page before its constructor is done, and may use it only later. */
  constructor(createParts: (page: LivePresetsPage) => PageParts, cp: Panel | null = null) {
    const { view, fitting } = createParts(this)
    this.view = view
    this.fitting = fitting
    this.#cp = cp
    const tasks: PresetTasks = {
      installBackgrounds: presets => this.#installer.installLivePresetDependenciesForList(presets, ['backgrounds']),
      warmUpBackgrounds: () => this.#warmup.kickoffLocalBackgroundWarmup(),
    }
    this.catalogue = new PresetCatalog(view, tasks)
    this.storage = new StorageChoice(this.catalogue, view)
    this.sync = new RemoteSync(this.catalogue, view, tasks, this.storage)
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
    this.#stopWatching = stage.watch(() => view.render())
  }

  /** Removes the page. Playing presets go on. */
  destroy(): void {
    this.#stopWatching()
    this.catalogue.destroy()
  }

  get cp(): Panel {
    return this.#cp ?? pageObjects.controlPanelPage
  }

  /** Creates the control panel's tabs if needed, without showing the panel. */
  async ensureControlPanelRuntimeReady(): Promise<Panel> {
    if (!this.cp._initialized) await this.cp.init({ skipRefresh: true })
    return this.cp
  }

  /** The current model, for which the cards show special effects. */
  get modelOnStage(): ModelIdentity {
    return currentLivePresetModelIdentity(this.cp)
  }

  async getWorkflowTab(): Promise<CPWorkflowTab | null> {
    return (await this.ensureControlPanelRuntimeReady()).getTab('workflow') ?? null
  }

  /** Prepares and plays a preset. Resolves to true if it has played to its end. */
  enableLivePreset(preset: LivePresetSummary): Promise<boolean> {
    return this.#show.enableLivePreset(preset)
  }

  /** Loads the workflow when the user may be about to start the preset, so that it starts sooner. */
  expectLivePreset(preset: LivePresetSummary): void {
    void readPresetWorkflow(preset).catch(() => {})
  }

  /** Ends all runs, including those in preparation, and resets VTube Studio's scene. */
  async deactivateLivePreset(): Promise<void> {
    stage.end()
    await CPPlaybackCleanup.run()
  }

  /**
   * Ends the preset's run and resets VTube Studio's scene, unless another preset is playing. Leaves the items that the
   * user has kept for the preset, and loads their item scene again if the preset has replaced it. A preset in
   * preparation waits until the scene is reset.
   */
  async endLivePreset(preset: PresetId): Promise<void> {
    const replacedScene = stage.readReplacedScene()
    const keptItems = stage.end(livePresetRuntimeKey(preset))
    if (keptItems && !stage.show) await CPPlaybackCleanup.run({ keptItems, replacedScene })
  }

  /** Stops the playing preset and leaves VTube Studio's scene as it is. Returns false if nothing was playing. */
  stopLivePresetRuntime(): boolean {
    return stage.stop()
  }

  isLivePresetRunning(preset: PresetId): boolean {
    return stage.isPlaying(livePresetRuntimeKey(preset))
  }

  /** Returns true if the preset has ended but its scene is still in VTube Studio. */
  isLivePresetActive(preset: PresetId): boolean {
    return stage.hasScene(livePresetRuntimeKey(preset))
  }

  isLivePresetActionBusy(preset: PresetId): boolean {
    return this.isLivePresetBackgroundPreparing() || stage.isPreparing(livePresetRuntimeKey(preset))
  }

  /** Returns true while backgrounds are being prepared. No preset can start then. */
  isLivePresetBackgroundPreparing(): boolean {
    return this.#warmup.isRunning || this.sync.isWarmingUp
  }

  installLivePresetDependencies(preset: LivePresetSummary, options?: InstallOptions): Promise<DependencyInstallResult> {
    return this.#installer.installLivePresetDependencies(preset, options)
  }

  /** Loads the presets before their page is opened, and downloads them if there are none. Never rejects. */
  warmupLauncherRuntime(): Promise<true | null> {
    return this.#launcherWarmup.run(() => this.#warmUpLauncher())
  }

  async #warmUpLauncher(): Promise<true | null> {
    try {
      const { list } = await this.catalogue._fetchLivePresetData()
      if (!list.success) throw new Error(list.error)
      this.catalogue._applyLivePresetData(list)
      if (!this.catalogue.hasLocalOfficialPresets())
        await this.sync.autoSyncRemotePackages({ repairEmptyCatalog: true, force: true })
      return true
    } catch (error) {
      console.warn('[LivePreset] launcher warmup failed:', error)
      return null
    }
  }

  get livePresets(): readonly LivePresetSummary[] {
    return this.catalogue.livePresets
  }

  /** The presets that have a card: the installed ones, and deleted ones that are still in VTube Studio's scene. */
  get shownPresets(): readonly LivePresetSummary[] {
    return [...this.livePresets, ...removedPresetsInScene(this.livePresets)]
  }

  get packages(): readonly PackageSummary[] {
    return this.catalogue.packages
  }

  get remotePackages(): PresetCatalog['remotePackages'] {
    return this.catalogue.remotePackages
  }

  get assetRegistry(): AssetRegistry {
    return this.catalogue.assetRegistry
  }

  get storageInfo(): StoragePlace | null {
    return this.catalogue.storageInfo
  }
}
