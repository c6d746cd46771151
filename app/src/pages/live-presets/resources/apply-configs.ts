import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { apiService } from '../../../services/api-service.ts'
import { newCameraId } from '../../control-panel/cameras/camera-record.ts'
import { type CameraStore, cameraStoreInstance } from '../../control-panel/cameras/camera-store.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { isCameraFolder } from '../cameras/camera-folders.ts'
import { resolveOfficialCameraStorageId } from '../cameras/storage-id.ts'
import { firstText } from '../first-text.ts'
import { isOfficial, official } from './official-folder.ts'
import type { ResourceConfig } from './preset-configs.ts'

/** Sets up the control panel as a preset needs it. The user's own things stay as they are. */
export async function applyLivePresetResourceConfigs(
  panel: Panel | null,
  configs: readonly ResourceConfig[],
  store: CameraStore = cameraStoreInstance,
): Promise<void> {
  if (configs.length === 0) return
  const ofDomains = (...domains: readonly string[]) => configs.filter(({ domain }) => domains.includes(domain))
  await panel?.getTab('items')?.applyImportedItemResourceConfigs(ofDomains('items'))
  await panel?.getTab('backgrounds')?.applyImportedBackgroundResourceConfigs(ofDomains('backgrounds', 'physicsWind'))
  const cameras = ofDomains('cameras').filter(({ type, data }) => !isCameraFolder({ type }) && !isCameraFolder(data))
  for (const config of cameras) applyCamera(store, config)
  if (cameras.length > 0) store._save()
  for (const config of ofDomains('colorOverlay')) await saveOverlay(config)
}

function applyCamera(store: CameraStore, config: ResourceConfig): void {
  const data = { ...config.data, id: firstText(config.data.id, config.id) || newCameraId() }
  const id = resolveOfficialCameraStorageId(store, data, config)
  const name = firstText(config.data.name, config.name, config.id)
  const known = store.getCamera(id)
  if (!known) store.state.cameras.push(store._normalizeCamera({ ...data, id, name }))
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
  const overlayId = firstText(data.id, id)
  if (overlayId.startsWith('builtin_')) return
  const preset = { ...data, id: overlayId, name: firstText(data.name, name, overlayId) || '导入光效' }
  const answer = await apiService.cpCoSaveCustom(preset, { preserveExisting: true })
  if (!answer.success) console.warn('[LivePreset] lighting preset was not saved:', overlayId, answer.error)
}
