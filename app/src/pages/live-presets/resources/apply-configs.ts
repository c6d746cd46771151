/*
 * Sorts a preset's settings by domain and hands each group to the part that keeps it: the tabs for
 * items and backgrounds, the camera store for cameras and the API service for lighting presets.
 * The groups are handled one after the other, and the configs are expected to have their final ids
 * already. Only cameras and lights are reported back to the caller.
 */
import { firstFilledText } from '../../../../../shared/records.ts'
import { apiService } from '../../../services/api-service.ts'
import { type CameraStore, cameraStoreInstance } from '../../control-panel/cameras/camera-store.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { isCameraFolder } from '../cameras/camera-folders.ts'
import { storeOfficialCamera } from '../cameras/register-cameras.ts'
import { isListed } from '../install/panel-lists.ts'
import type { PresetResourceConfig } from './preset-configs.ts'

/**
 * Adds a preset's cameras and lights to the control panel and applies its settings for items and backgrounds. Returns the
 * domains whose lists need a refresh. Never changes cameras or lights of the user's own.
 */
export async function applyLivePresetResourceConfigs(
  panel: Panel,
  configs: readonly PresetResourceConfig[],
  store: CameraStore = cameraStoreInstance,
): Promise<readonly string[]> {
  const ofDomains = (...domains: readonly string[]) => configs.filter(({ domain }) => domains.includes(domain))
  const [items, backgrounds] = [ofDomains('items'), ofDomains('backgrounds', 'physicsWind')]
  // Without such a tab, the optional call skips these settings and the rest still runs.
  if (items.length > 0) await panel.getTab('items')?.applyImportedItemResourceConfigs(items)
  if (backgrounds.length > 0) {
    await panel.getTab('backgrounds')?.applyImportedBackgroundResourceConfigs(backgrounds)
  }
  // A group of cameras can be marked on the config or in its data, so both are checked, and groups
  // are not stored as cameras.
  const cameras = ofDomains('cameras').filter(({ type, data }) => !isCameraFolder({ type }) && !isCameraFolder(data))
  for (const { id, name, data } of cameras) {
    // The id comes after the spread, so the config's id replaces one in the data.
    storeOfficialCamera(store, { ...data, id, name: firstFilledText(data.name, name, id) })
  }
  // One save covers all cameras stored in the loop.
  if (cameras.length > 0) store._save()
  // Lights that the panel already lists are left as they are, and do not cause a refresh by
  // themselves.
  const overlays = ofDomains('colorOverlay').filter(({ id }) => !isListed(panel, 'colorOverlay', id))
  for (const config of overlays) await saveOverlay(config)
  return [...(cameras.length > 0 ? ['cameras'] : []), ...(overlays.length > 0 ? ['colorOverlay'] : [])]
}

async function saveOverlay({ id, name, data }: PresetResourceConfig): Promise<void> {
  if (id.startsWith('builtin_')) return
  const preset = { ...data, id, name: firstFilledText(data.name, name, id) }
  const answer = await apiService.cpCoSaveCustom(preset, { preserveExisting: true })
  // A failed save is only logged, so the remaining lights are still saved.
  if (!answer.success) console.warn('[LivePreset] lighting preset was not saved:', id, answer.error)
}
