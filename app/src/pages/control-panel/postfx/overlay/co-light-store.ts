import type { ColorOverlayPreset } from '../../../../../bridge/control-panel.ts'

/** What the page knows of the colour overlay. The backend keeps the presets, and VTube Studio the state. */
export class COLightStore {
  /** In the backend's order. */
  presets: readonly ColorOverlayPreset[] = []
  /** The preset that lights the model now; null when none does. */
  activePresetId: string | null = null
  /** VTube Studio has not loaded the newest presets yet. */
  needsReload = false
  busy = false

  findPreset(id: string): ColorOverlayPreset | null {
    return this.presets.find(preset => preset.id === id) ?? null
  }

  setPresets(presets?: readonly ColorOverlayPreset[] | null): void {
    this.presets = presets ?? []
  }

  setActivePresetId(id: string | null): void {
    this.activePresetId = id
  }

  setNeedsReload(value: unknown): void {
    this.needsReload = Boolean(value)
  }

  setBusy(value: unknown): void {
    this.busy = Boolean(value)
  }
}

export const coLightStore = new COLightStore()
