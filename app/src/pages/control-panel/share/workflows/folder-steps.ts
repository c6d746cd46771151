import { filledText } from '../../../../../../shared/records.ts'
import type { TabResource } from '../../resource.ts'
import { vtsEngine } from '../../settings/vts-engine.ts'
import type { WorkflowCatalog } from '../../workflow/catalog.ts'
import { resolveLaneForClip, stepLength } from '../../workflow/timeline-model.ts'
import type { WorkflowScript, WorkflowStep } from '../../workflow/workflow-records.ts'

/**
 * Folders whose members are all run together. Folders of cameras are shared as such, and those of other tabs can't be
 * run.
 */
const ownFolders = ['itemFolder', 'expressionFolder']

/**
 * Replaces steps that run a folder by a step for each of its members. Folders of items and expressions aren't shared,
 * so the steps would not work elsewhere.
 */
export function withoutFolderSteps(script: WorkflowScript, catalog: Pick<WorkflowCatalog, 'getTab'>): WorkflowScript {
  const membersOf = ({ type, targetType, moduleId, targetId }: WorkflowStep) =>
    ownFolders.includes(filledText(targetType, type)) && targetId
      ? (catalog.getTab(moduleId)?.getWorkflowFolderResources(targetId) ?? []).filter(canRun)
      : []
  if (script.steps.every(step => membersOf(step).length === 0)) return script
  const opened: WorkflowScript = structuredClone(script)
  for (const step of script.steps) {
    const members = membersOf(step)
    if (members.length === 0) continue
    const stepIndex = opened.steps.findIndex(({ id }) => id === step.id)
    opened.steps.splice(stepIndex, 1)
    for (const [index, member] of members.entries()) {
      opened.steps.splice(stepIndex + index, 0, memberStep(opened, step, member, index))
    }
  }
  return opened
}

/** Returns false for videos: VTube Studio shows them only within item scenes. */
function canRun({ raw }: TabResource): boolean {
  return raw?.itemClass !== 'video'
}

function memberStep(
  script: WorkflowScript,
  folder: WorkflowStep,
  { id, type, name }: TabResource,
  index: number,
): WorkflowStep {
  // Start expressions one after the other, since VTube Studio loses some that are toggled at the same time
  const startMs = folder.startMs + (type === 'expression' ? index * vtsEngine.getInterval() : 0)
  const laneId = resolveLaneForClip(script, folder.laneId, startMs, stepLength(folder))
  const target = { type, targetType: type, targetId: id, resourceId: id }
  const names = { targetName: name, resourceName: name, displayName: name }
  return { ...folder, ...target, ...names, id: `${folder.id}_${index + 1}`, startMs, laneId, params: {}, meta: {} }
}
