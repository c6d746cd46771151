import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'

/** Asked also for targets of which no more than id and type are known. */
export function expressionStrategy({ id, type, canFolderRun }: TabResource): WorkflowExecutionStrategy | null {
  const atOnce = { targetId: id, requiresReload: false, preflightDelay: 0, postExecuteDelay: 0 }
  if (type === 'expression') {
    return { kind: 'hotkey-trigger', action: 'triggerHotkey', ...atOnce, executionPolicy: 'trigger-hotkey' }
  }
  if (type !== 'expressionFolder') return null
  const executionPolicy = canFolderRun === true ? 'folder-trigger' : 'folder-only'
  return { kind: 'folder-run', action: 'runFolder', ...atOnce, executionPolicy }
}
