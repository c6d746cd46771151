import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'

/** Milliseconds that a reload of the model may take. */
const reloadMs = 5000

/**
 * Returns how a workflow runs a background or the wind. A folder's step runs nothing, since VTube Studio shows one
 * background at a time.
 */
export function backgroundStrategy(resource: TabResource): WorkflowExecutionStrategy | null {
  const { id: targetId, type, canTrigger, canFolderRun } = resource
  if (type === 'physicsWind') {
    return {
      kind: 'vts-physics',
      action: 'applyPhysicsWind',
      targetId,
      requiresReload: false,
      preflightDelay: 0,
      postExecuteDelay: 0,
      executionPolicy: 'api-physics-override',
      fixedDuration: true,
    }
  }
  if (type === 'background') {
    const executionPolicy = canTrigger ? 'trigger-hotkey' : 'requires-setup'
    return { kind: 'hotkey-trigger', action: 'switchBackground', targetId, ...timing(canTrigger), executionPolicy }
  }
  if (type !== 'backgroundFolder') return null
  const executionPolicy = canFolderRun ? 'folder-trigger' : 'folder-only'
  return { kind: 'folder-run', action: 'runFolder', targetId, ...timing(canFolderRun), executionPolicy }
}

function timing(isReady = false) {
  return { requiresReload: !isReady, preflightDelay: isReady ? 0 : reloadMs, postExecuteDelay: 0 }
}
