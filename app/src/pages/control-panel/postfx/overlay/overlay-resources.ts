import type { ColorOverlayPreset } from '../../../../../bridge/control-panel.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../../resource.ts'

/**
 * Describes an overlay preset for workflows. `needsReload`: the model must be reloaded before VTube Studio knows the
 * newest presets.
 */
export function overlayResource(preset: ColorOverlayPreset, needsReload: boolean): TabResource {
  return {
    id: preset.id,
    type: 'co_light',
    moduleId: 'postfx',
    moduleLabel: '光效',
    name: preset.name,
    canTrigger: true,
    canFolderRun: false,
    requiresReload: needsReload,
    reloadReason: '光效预设已变更，需要同步到 vtube.json 并重载模型',
    resourceKind: 'item',
    source: 'store',
    raw: { ...preset },
  }
}

/**
 * Returns how a workflow runs an overlay preset: with no other step at the same time, since VTube Studio may not answer
 * for a while.
 */
export function overlayStrategy({ id }: TabResource, needsReload: boolean): WorkflowExecutionStrategy {
  return {
    kind: 'color-overlay-trigger',
    action: 'triggerColorOverlay',
    targetId: id,
    requiresReload: needsReload,
    preflightDelay: needsReload ? 5000 : 0,
    postExecuteDelay: 0,
    apiBarrier: true,
    deferToPhaseEnd: true,
    executionPolicy: needsReload ? 'reload-then-trigger' : 'vts-api-disruptive',
  }
}
