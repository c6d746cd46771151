/*
 * Builds complete step records, either from a resource or as a wait or pause. For a resource, the
 * tab of its module supplies an execution strategy, which then feeds the size estimate, the reload
 * delays and the notes in `meta`. Times appear in both seconds and milliseconds, so related
 * members must agree.
 */
import { filledText, firstFilledText, isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import { plainCopy } from '../../../services/stored-record.ts'
import type { CPResource, WorkflowExecutionStrategy } from '../resource.ts'
import type { WorkflowCatalog } from './catalog.ts'
import { wfId } from './ids.ts'
import { workflowEstimateStepSize } from './step-size.ts'
import { arrangement, moduleLabelOf, stepStyleOf } from './step-types.ts'
import { isNumeric, lengthOr, numberOr } from './values.ts'
import type { PlayableStep } from './workflow-records.ts'

/** Creates the step for a resource that is added to a workflow. */
export function workflowCreateStepFromResource(
  resource: CPResource,
  activeModuleId: string,
  catalog: Pick<WorkflowCatalog, 'getTab'>,
): PlayableStep {
  const { id, name, type, startMs } = resource
  // The resource's own module wins over the open tab, and it also decides which tab is asked for
  // the strategy.
  const moduleId = resource.moduleId || activeModuleId
  const strategy = catalog.getTab(moduleId)?.getWorkflowExecutionStrategy(resource) ?? null
  const size = workflowEstimateStepSize(resource, strategy)
  const { color, icon } = stepStyleOf(type)
  // A camera of 2.5 s gets `waitDuration` 2.5 and `durationMs` 2500. A length of 0 counts as 0.3
  // s, and no step is shorter than 100 ms. `params` is copied so that edits of the step don't
  // reach the resource, while `meta` holds the strategy object itself.
  return {
    id: wfId('step'),
    moduleId,
    moduleLabel: resource.moduleLabel || moduleLabelOf(moduleId),
    type,
    targetType: type,
    targetId: id,
    resourceId: id,
    targetName: name,
    resourceName: name,
    displayName: name,
    ...reloadNeed(resource, strategy),
    triggerMode: 'auto',
    waitDuration: size.durationSeconds,
    transition: 0,
    executionPolicy: strategy?.executionPolicy || '',
    startMs: isNumeric(startMs) ? lengthOr(startMs) : undefined,
    durationMs: Math.max(100, Math.round(1000 * (size.durationSeconds || 0.3))),
    laneId: filledText(resource.laneId) || moduleId,
    enabled: true,
    fixedDuration: Boolean(strategy?.fixedDuration || resource.fixedDuration) || hasFixedLength(type),
    params: isRecord(resource.params) ? plainCopy(resource.params) : {},
    meta: { strategy, size, ...notesOf(resource) },
    uiColor: color,
    uiIcon: icon,
  }
}

/** True for types of steps whose length their resource sets. */
export function hasFixedLength(type: string): boolean {
  return type === 'camera' || type === 'physicsWind'
}

/**
 * Returns whether the step needs a reload of the model, and its delays. The resource's own `requireReload` counts more
 * than the tab's strategy.
 */
function reloadNeed(resource: CPResource, strategy: WorkflowExecutionStrategy | null) {
  // A strategy that says false overrides the resource's `requiresReload`, because `??` passes on
  // only null and undefined. The differently named `requireReload` still wins when it is true.
  const requireReload = Boolean(resource.requireReload || (strategy?.requiresReload ?? resource.requiresReload))
  // Delays count only together with a reload. A `preflightDelay` of 5000 gives `preDelayMs` 5000
  // and `delay` 5; without a reload both are 0.
  const preDelayMs = requireReload ? numberOr(strategy?.preflightDelay, 0) : 0
  const postDelayMs = requireReload ? numberOr(strategy?.postExecuteDelay, 0) : 0
  return { requireReload, reloadReason: resource.reloadReason || '', preDelayMs, postDelayMs, delay: preDelayMs / 1000 }
}

/** Returns where the resource came from, which runs and exports need to know. */
function notesOf(resource: CPResource): UnknownRecord {
  const { meta, raw } = resource
  const origins = [meta, isRecord(raw.meta) ? raw.meta : {}]
  // Takes the first truthy value, with the resource's `meta` before `raw.meta`. A false in the
  // first therefore doesn't hide a true in the second.
  const noted = (member: string) => origins.map(origin => origin[member]).find(Boolean)
  // Falls back to the resource's id, but is stored only for item scenes. Other types get
  // undefined.
  const sceneKey = firstFilledText(resource.sceneKey, raw.sceneKey, resource.id)
  return {
    assetless: Boolean(noted('assetless')),
    optionalCapability: noted('optionalCapability'),
    targetModelID: noted('targetModelID'),
    runtimeProtection:
      resource.runtimeProtection || meta.runtimeProtection || raw.runtimeProtection || origins[1]?.runtimeProtection,
    source: resource.source || noted('source'),
    sceneKey: (resource.type === 'itemScene' && sceneKey) || undefined,
  }
}

/** Creates a wait, or a pause until the user continues. Its names are stored in Chinese. */
export function workflowCreateSpecialStep(type: 'wait' | 'manual', activeModuleId = 'workflow'): PlayableStep {
  const { color, icon } = stepStyleOf(type)
  // The step belongs to the arrangement module even when it is added from another tab;
  // `activeModuleId` is only noted in `meta.sourceModule`.
  return {
    id: wfId('step'),
    moduleId: arrangement.id,
    moduleLabel: arrangement.label,
    type,
    targetType: type,
    targetId: null,
    ...specialSteps[type],
    postDelayMs: 0,
    laneId: arrangement.id,
    enabled: true,
    meta: { temporal: true, sourceModule: activeModuleId },
    uiColor: color,
    uiIcon: icon,
  }
}

/**
 * `waitDuration` and `delay` are in seconds, `preDelayMs` and `durationMs` in milliseconds. The
 * wait's 0.3 and 300 are the same time and must change together. A pause has no delay of its own,
 * but still takes 800 ms of the timeline.
 */
const specialSteps = {
  wait: {
    targetName: '等待',
    displayName: '等待步骤',
    waitDuration: 0.3,
    delay: 0.3,
    preDelayMs: 300,
    durationMs: 300,
    executionPolicy: 'timeline-wait',
    triggerMode: 'auto',
  },
  manual: {
    targetName: '手动继续',
    displayName: '手动继续',
    waitDuration: 0,
    delay: 0,
    preDelayMs: 0,
    durationMs: 800,
    executionPolicy: 'manual-continue',
    triggerMode: 'manual',
  },
} as const
