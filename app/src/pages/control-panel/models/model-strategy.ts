import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'

/** A model that is already loaded needs no delay. Folders only group models, so their step does nothing. */
export function modelStrategy({ id, type }: TabResource, currentModelId: string): WorkflowExecutionStrategy | null {
  const common = { targetId: id, requiresReload: false, preflightDelay: 0 }
  if (type === 'modelFolder') {
    return {
      ...common,
      kind: 'folder-run',
      action: 'runFolder',
      postExecuteDelay: 0,
      executionPolicy: 'folder-trigger',
    }
  }
  if (type !== 'model') return null
  const isLoaded = id !== '' && id === currentModelId
  return {
    ...common,
    kind: 'model-switch',
    action: 'switchModel',
    postExecuteDelay: isLoaded ? 0 : 2500,
    alwaysDelay: !isLoaded,
    executionPolicy: isLoaded ? 'model-already-loaded' : 'switch-model',
  }
}
