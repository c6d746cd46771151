import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import { cameraStoreInstance } from '../cameras/camera-store.ts'
import { needsModelReload, type WorkflowExecutionStrategy } from '../resource.ts'
import { numberOr } from './values.ts'

export interface StepSize {
  readonly durationSeconds: number
  /** Size of the step's row in the vertical list. 1 is normal. */
  readonly visualScale: number
  readonly laneClass: 'size-sm' | 'size-md' | 'size-lg'
}

/** Estimates how long a resource or step takes, and how large its row is. */
export function workflowEstimateStepSize(
  resource: UnknownRecord | null,
  strategy: WorkflowExecutionStrategy | null,
): StepSize {
  if (!resource) return defaultSize
  const type = String(resource.type ?? '')
  if (type === 'wait' || type === 'manual') {
    const seconds = numberOr(resource.waitDuration || 0.5, 0.5)
    return size(Math.max(0.2, seconds), 1.1 + Math.min(1.1, seconds / 2), 'size-lg')
  }
  if (type.endsWith('Folder')) return size(1, 1.15, 'size-md')
  if (type === 'physicsWind') return size(windSeconds(resource), 1.2, 'size-lg')
  if (type === 'camera') return size(cameraSeconds(resource), 1.05, 'size-md')
  const known = sizes.get(type)
  if (known) return known
  if (!needsModelReload(strategy)) return defaultSize
  return size(Math.max(1.2, (strategy?.preflightDelay || 1200) / 1000), 1.3, 'size-lg')
}

function size(durationSeconds: number, visualScale: number, laneClass: StepSize['laneClass']): StepSize {
  return { durationSeconds, visualScale, laneClass }
}

const defaultSize = size(0.3, 1, 'size-sm')

const sizes = new Map([
  ['background', size(1.2, 1.1, 'size-md')],
  ['postfx', size(0.3, 1.02, 'size-sm')],
  ['model', size(0.8, 1.05, 'size-md')],
])

function windSeconds({ durationSeconds, raw }: UnknownRecord): number {
  const given = durationSeconds || (isRecord(raw) && raw.durationSeconds) || 8
  return Math.max(0.5, numberOr(given, 8))
}

/** Returns how long a camera move takes. A resource contains its camera, while that of a step is looked up. */
function cameraSeconds({ id, raw }: UnknownRecord): number {
  const camera = isRecord(raw) ? raw : cameraStoreInstance.getCamera(String(id ?? ''))
  return Math.max(0.1, numberOr(camera?.timeInSeconds, 0.9))
}
