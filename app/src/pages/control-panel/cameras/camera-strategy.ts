import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'

/** Cameras exclude each other, since the model can only be at one position. */
const common = {
  requiresReload: false,
  preflightDelay: 0,
  postExecuteDelay: 0,
  exclusiveGroup: 'camera-motion',
} as const

export function cameraStrategy({ id: targetId, type }: TabResource): WorkflowExecutionStrategy | null {
  if (type === 'cameraFolder') return { ...common, kind: 'folder-run', action: 'runFolder', targetId }
  if (type !== 'camera') return null
  return { ...common, kind: 'move-model', action: 'restoreCamera', targetId, fixedDuration: true }
}
