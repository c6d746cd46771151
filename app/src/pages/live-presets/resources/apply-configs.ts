import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { apiService } from '../../../services/api-service.ts'
import { newCameraId } from '../../control-panel/cameras/camera-record.ts'
import { type CameraStore, cameraStoreInstance } from '../../control-panel/cameras/camera-store.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { isCameraFolder } from '../cameras/camera-folders.ts'
import { resolveOfficialCameraStorageId } from '../cameras/storage-id.ts'
import { isListed } from '../install/panel-lists.ts'
import { isOfficial, official } from './official-folder.ts'
import type { ResourceConfig } from './preset-configs.ts'

/**
 * Sets up the control panel as a preset needs it, and gives the domains whose lists have changed. The user's own things
 * stay as they are.
 */
export async function applyLivePresetResourceConfigs(
  panel: Panel,
  configs: readonly ResourceConfig[],
  store: CameraStore = cameraStoreInstance,
): Promise<readonly string[]> {
  const ofDomains = (...domains: readonly string[]) => configs.filter(({ domain }) => domains.includes(domain))
  const [items, backgrounds] = [ofDomains('items'), ofDomains('backgrounds', 'physicsWind')]
  if (items.length > 0) await panel.getTab('items')?.applyImportedItemResourceConfigs(items)
  if (backgrounds.length > 0) {
    await panel.getTab('backgrounds')?.applyImportedBackgroundResourceConfigs(backgrounds)
  }
  const cameras = ofDomains('cameras').filter(({ type, data }) => !isCameraFolder({ type }) && !isCameraFolder(data))
  for (const config of cameras) applyCamera(store, config)
  if (cameras.length > 0) store._save()
  const overlays = ofDomains('colorOverlay').filter(({ id }) => !isListed(panel, 'colorOverlay', id))
  for (const config of overlays) await saveOverlay(config)
  return [...(cameras.length > 0 ? ['cameras'] : []), ...(overlays.length > 0 ? ['colorOverlay'] : [])]
}

function applyCamera(store: CameraStore, config: ResourceConfig): void {
  const data = { ...config.data, id: firstFilledText(config.data.id, config.id) || newCameraId() }
  const id = resolveOfficialCameraStorageId(store, data, config)
  const name = firstFilledText(config.data.name, config.name, config.id)
  const known = store.getCamera(id)
  if (!known) store.add({ ...data, id, name })
  else if (isOfficial(known)) Object.assign(known, { ...marksOf(known, data), name: known.name || name })
}

function marksOf({ source, meta }: UnknownRecord, data: UnknownRecord): UnknownRecord {
  const [own, brought] = [recordOf(meta), recordOf(data.meta)]
  return {
    source: source || data.source || official,
    meta: { ...brought, ...own, source: own.source || brought.source || official },
  }
}

async function saveOverlay({ id, name, data }: ResourceConfig): Promise<void> {
  if (id.startsWith('builtin_')) return
  const preset = { ...data, id, name: firstFilledText(data.name, name, id) }
  const answer = await apiService.cpCoSaveCustom(preset, { preserveExisting: true })
  if (!answer.success) console.warn('[LivePreset] lighting preset was not saved:', id, answer.error)
}
