import type { TabResource } from '../../resource.ts'
import { vtsEngine } from '../../settings/vts-engine.ts'
import type { WorkflowCatalog } from '../../workflow/catalog.ts'
import { resolveLaneForClip, stepLength } from '../../workflow/timeline-model.ts'
import { filledText } from '../../workflow/values.ts'
import type { WorkflowScript, WorkflowStep } from '../../workflow/workflow-records.ts'

/** These run all that is in them. Camera folders travel as they are, and those of other tabs only sort. */
const ownFolders = ['itemFolder', 'expressionFolder']

/**
 * Folders of items and expressions stay in the creator's panel, where nobody else finds them. So a step that runs one
 * becomes a step for each of its members.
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
    const place = opened.steps.findIndex(({ id }) => id === step.id)
    opened.steps.splice(place, 1)
    for (const [index, member] of members.entries()) {
      opened.steps.splice(place + index, 0, memberStep(opened, step, member, index))
    }
  }
  return opened
}

/** VTube Studio shows films only within item scenes. */
function canRun({ raw }: TabResource): boolean {
  return raw?.itemClass !== 'video'
}

function memberStep(
  script: WorkflowScript,
  folder: WorkflowStep,
  { id, type, name }: TabResource,
  index: number,
): WorkflowStep {
  // Expressions that are toggled at one moment get lost
  const startMs = folder.startMs + (type === 'expression' ? index * vtsEngine.getInterval() : 0)
  const laneId = resolveLaneForClip(script, folder.laneId, startMs, stepLength(folder))
  const target = { type, targetType: type, targetId: id, resourceId: id }
  const names = { targetName: name, resourceName: name, displayName: name }
  return { ...folder, ...target, ...names, id: `${folder.id}_${index + 1}`, startMs, laneId, params: {}, meta: {} }
}
