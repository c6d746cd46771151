import type { ColorOverlayPreset } from '../../../../../bridge/control-panel.ts'
import { apiService } from '../../../../services/api-service.ts'

/** Presets and state of the colour overlay. The backend stores the presets, VTube Studio the state. */
export class COLightStore {
  /** Presets in the backend's order. */
  presets: readonly ColorOverlayPreset[] = []
  /** Id of the active preset, also that of "off". Null if unknown. */
  activePresetId: string | null = null
  /** Whether the model must be reloaded before VTube Studio knows all presets. */
  needsReload = false
  busy = false

  findPreset(id: string): ColorOverlayPreset | null {
    return this.presets.find(preset => preset.id === id) ?? null
  }

  setPresets(presets?: readonly ColorOverlayPreset[] | null): void {
    this.presets = presets ?? []
  }

  /** Reads the presets from the backend. After a failure the last known ones stay. */
  async readPresets() {
    const answer = await apiService.cpCoListPresets()
    if (answer.success) this.setPresets(answer.all)
    return answer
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
