import { cardResource } from '../cards/card-resources.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'
import { cardKinds } from '../tab-definitions.ts'

export function presetResource(preset: string): TabResource {
  return { ...cardResource(cardKinds.postfx, preset, preset, { name: preset }), requiresReload: false }
}

/**
 * Returns how a workflow runs a preset. A folder's step runs nothing, since VTube Studio shows one preset at a time.
 */
export function presetStrategy({ id, type }: TabResource): WorkflowExecutionStrategy | null {
  const common = { targetId: id, requiresReload: false, preflightDelay: 0, postExecuteDelay: 0 }
  if (type === 'postfx') {
    return { ...common, kind: 'preset-trigger', action: 'activatePreset', executionPolicy: 'preset-activate' }
  }
  if (type !== 'postfxFolder') return null
  return { ...common, kind: 'folder-run', action: 'runFolder', executionPolicy: 'folder-run' }
}
