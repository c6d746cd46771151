import type { LivePreset } from '../../../bridge/live-presets.ts'
import type { Panel } from '../control-panel/panel.ts'
import { PresetCatalogue } from './catalogue.ts'
import type { PresetFitting, PresetsView } from './page-parts.ts'
import { RemoteSync } from './remote-sync.ts'
import { livePresetRuntimeKey, presetStage } from './show/preset-stage.ts'
import { StorageChoice } from './storage-choice.ts'

export interface PageSurroundings {
  readonly view: PresetsView
  readonly fitting: PresetFitting
}

/** The live presets as one page shows them: the launcher has one, and so has the control panel's tab. */
export class LivePresetsPage {
  readonly view: PresetsView
  readonly fitting: PresetFitting
  readonly catalogue: PresetCatalogue
  readonly storage: StorageChoice
  readonly sync: RemoteSync
  readonly #cp: Panel | null

  /** The surroundings are made with the page, and may use it once it stands. */
  constructor(surround: (page: LivePresetsPage) => PageSurroundings, cp: Panel | null = null) {
    const { view, fitting } = surround(this)
    this.view = view
    this.fitting = fitting
    this.#cp = cp
    const work = { installBackgrounds: async () => ({ total: 0 }), warmUpBackgrounds: async () => null }
    this.catalogue = new PresetCatalogue(view, work)
    this.storage = new StorageChoice(this.catalogue, view)
    this.sync = new RemoteSync(this.catalogue, view, work, this.storage)
  }

  get cp(): Panel | null {
    return this.#cp ?? (globalThis as { controlPanelPage?: Panel }).controlPanelPage ?? null
  }

  isLivePresetRunning(preset: LivePreset): boolean {
    return presetStage.isRunning(livePresetRuntimeKey(preset))
  }

  isLivePresetActive(preset: LivePreset): boolean {
    return presetStage.isActive(livePresetRuntimeKey(preset))
  }

  isLivePresetActionBusy(preset: LivePreset): boolean {
    return this.sync.isWarmingUp || presetStage.isPreparing(livePresetRuntimeKey(preset))
  }

  /** From one click to the running show. True when it played. */
  async enableLivePreset(_preset: LivePreset): Promise<boolean> {
    return false
  }

  /** Ends the show and clears the stage. */
  async deactivateLivePreset(): Promise<void> {
    presetStage.clear()
  }
}
