import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'

/** Returns how a workflow runs an expression or folder. `resource` may have no more than its id and type. */
export function expressionStrategy({ id, type, canFolderRun }: TabResource): WorkflowExecutionStrategy | null {
  const immediate = { targetId: id, requiresReload: false, preflightDelay: 0, postExecuteDelay: 0 }
  if (type === 'expression') {
    return { kind: 'hotkey-trigger', action: 'triggerHotkey', ...immediate, executionPolicy: 'trigger-hotkey' }
  }
  if (type !== 'expressionFolder') return null
  const executionPolicy = canFolderRun === true ? 'folder-trigger' : 'folder-only'
  return { kind: 'folder-run', action: 'runFolder', ...immediate, executionPolicy }
}
