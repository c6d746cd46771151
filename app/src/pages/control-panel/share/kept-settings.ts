import { recordOf, recordsIn, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { cameraStoreInstance } from '../cameras/camera-store.ts'
import { getLayer, getLoadSettings } from '../items/load-settings.ts'
import { coLightStore } from '../postfx/overlay/co-light-store.ts'
import { isSameOverlay } from '../postfx/overlay/resource-configs.ts'

/**
 * Returns the names of cameras, lights and items that the user has set up differently than an imported bundle. An import
 * never replaces the user's own settings, so imported workflows look different with them. Call this after the import,
 * when the settings that the user didn't have are equal.
 */
export function keptSettings(resourceConfigs: unknown): readonly string[] {
  return recordsIn(resourceConfigs).flatMap(config => keptName(config) ?? [])
}

/** Returns null if the user has the same settings. */
function keptName({ domain, id, name, data }: UnknownRecord): string | null {
  const given = recordOf(data)
  if (domain === 'cameras') {
    const own = cameraStoreInstance.getCamera(textOf(given.id))
    const isSame = !own || viewOf(own) === viewOf(cameraStoreInstance._normalizeCamera(given))
    return isSame ? null : own.name
  }
  if (domain === 'colorOverlay') {
    const own = coLightStore.findPreset(textOf(given.id))
    return !own || isSameOverlay(own, given) ? null : own.name
  }
  if (domain !== 'items') return null
  const own = { ...getLoadSettings(textOf(id)), layer: getLayer(textOf(id)) }
  const wanted = { ...own, ...recordOf(given.load), layer: recordOf(given.order).order ?? own.layer }
  return JSON.stringify(wanted) === JSON.stringify(own) ? null : textOf(name) || textOf(id)
}

/** Returns a text that is equal for cameras that show the model in the same way. */
function viewOf(camera: ReturnType<typeof cameraStoreInstance._normalizeCamera>): string {
  const { positionX, positionY, rotation, size, timeInSeconds, expressionIds, bodyTypeAdjustments } = camera
  return JSON.stringify([positionX, positionY, rotation, size, timeInSeconds, expressionIds, bodyTypeAdjustments])
}
