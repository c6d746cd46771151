import { SingleFlight } from '../../../../shared/async/single-flight.ts'
import type { LivePreset, PackageSummary, StoragePlace } from '../../../bridge/live-presets.ts'
import type { Panel } from '../control-panel/panel.ts'
import type { CPWorkflowTab } from '../control-panel/workflow/workflow-tab.ts'
import type { AssetRegistry } from './asset-registry.ts'
import { PresetCatalogue } from './catalogue.ts'
import { DependencyInstaller } from './install/installer.ts'
import type { DependencyInstallResult, InstallOptions } from './install/records.ts'
import type { PresetFitting, PresetsPageView, PresetsWork } from './page-parts.ts'
import { ModelConfigReadiness } from './readiness/model-config.ts'
import { RemoteSync } from './remote-sync.ts'
import { clearStage } from './show/clear-stage.ts'
import { PresetShow } from './show/preset-show.ts'
import { livePresetRuntimeKey, type PresetName, presetStage } from './show/preset-stage.ts'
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
      stage: presetStage,
      view,
      fitting,
      installer: this.#installer,
      warmup: this.#warmup,
      readiness: new ModelConfigReadiness(() => this.ensureControlPanelRuntimeReady()),
      panel: () => this.ensureControlPanelRuntimeReady(),
      registry: () => this.catalogue.assetRegistry,
    })
    this.#unwatch = presetStage.watch(() => {
      this.#show.followStage()
      view.render()
    })
  }

  /** What plays goes on. */
  destroy(): void {
    this.#unwatch()
    this.catalogue.destroy()
  }

  // The control panel

  get cp(): Panel | null {
    return this.#cp ?? (globalThis as { readonly controlPanelPage?: Panel }).controlPanelPage ?? null
  }

  /** Its tabs are there afterwards. It need not be shown. */
  async ensureControlPanelRuntimeReady(): Promise<Panel | null> {
    const panel = this.cp
    if (panel && !panel._initialized) await panel.init({ skipRefresh: true })
    return panel
  }

  async getWorkflowTab(): Promise<CPWorkflowTab | null> {
    return (await this.ensureControlPanelRuntimeReady())?.getTab('workflow') ?? null
  }

  // One preset

  /** From one click to the end of the show. True when it has played to its end. */
  enableLivePreset(preset: LivePreset): Promise<boolean> {
    return this.#show.enableLivePreset(preset)
  }

  /** The user may be about to click: the show begins sooner. */
  expectLivePreset(preset: LivePreset): void {
    void readPresetWorkflow(preset).catch(() => {})
  }

  /** Ends all shows, also those that are being prepared, and clears the stage. */
  deactivateLivePreset(): Promise<void> {
    presetStage.clear()
    return clearStage()
  }

  /** Ends this one and clears the stage, unless the next one has it. One that is being prepared comes after that. */
  async endLivePreset(preset: PresetName): Promise<void> {
    presetStage.end(livePresetRuntimeKey(preset))
    if (!presetStage.isPlaying) await clearStage()
  }

  /** Leaves the stage as it is. False when nothing played. */
  stopLivePresetRuntime(): boolean {
    return presetStage.stop()
  }

  isLivePresetRunning(preset: PresetName): boolean {
    return presetStage.isRunning(livePresetRuntimeKey(preset))
  }

  /** Its show has ended, and what it set up is still there. */
  isLivePresetActive(preset: PresetName): boolean {
    return presetStage.isActive(livePresetRuntimeKey(preset))
  }

  isLivePresetActionBusy(preset: PresetName): boolean {
    return this.isLivePresetBackgroundPreparing() || presetStage.isPreparing(livePresetRuntimeKey(preset))
  }

  /** No preset can start meanwhile. */
  isLivePresetBackgroundPreparing(): boolean {
    return this.#warmup.isRunning || this.sync.isWarmingUp
  }

  installLivePresetDependencies(preset: LivePreset, options?: InstallOptions): Promise<DependencyInstallResult> {
    return this.#installer.installLivePresetDependencies(preset, options)
  }

  // The start of the program

  /** Knows the presets before their page is opened, and fetches them when there are none. Never rejects. */
  warmupLauncherRuntime(): Promise<true | null> {
    return this.#launcherWarmup.run(() => this.#warmUpLauncher())
  }

  async #warmUpLauncher(): Promise<true | null> {
    try {
      const { list } = await this.catalogue.fetch()
      this.catalogue.apply(list)
      if (!this.catalogue.hasLocalOfficialPresets()) await this.sync.autoSync({ repair: true, force: true })
      return true
    } catch (error) {
      console.warn('[LivePreset] launcher warmup failed:', error)
      return null
    }
  }

  // For other pages

  get livePresets(): readonly LivePreset[] {
    return this.catalogue.livePresets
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
