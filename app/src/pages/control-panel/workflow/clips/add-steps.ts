import { i18n } from '../../../../services/i18n.ts'
import { closeToasts, showSuccess } from '../../../../utils/toast.ts'
import type { CPResource } from '../../resource.ts'
import type { ClipPosition, WorkflowHost } from '../host.ts'
import { normalizedStep } from '../normalize.ts'
import { workflowCreateSpecialStep, workflowCreateStepFromResource } from '../step-factory.ts'
import { stepLength } from '../timeline-model.ts'
import { lengthOr } from '../values.ts'
import type { PlayableStep, WorkflowScript } from '../workflow-records.ts'
import { addClips, withRoom } from './actions.ts'

export type SpecialStep = 'wait' | 'manual'

/** Adds a step for the resource where it was dropped, or else after the last step of its lane. */
export function addResource(host: WorkflowHost, given: CPResource, position: Partial<ClipPosition> = {}): true {
  const script = host._ensureActiveScript()
  const resource = withTabData(host, given)
  const { type } = resource
  const step = isSpecial(type)
    ? workflowCreateSpecialStep(type, host._activeModule)
    : workflowCreateStepFromResource(resource, host._activeModule, host.catalog)
  addStep(host, script, step, { laneId: resource.laneId, startMs: resource.startMs, ...position })
  showStepAdded()
  return true
}

/** Shows that a step was added. The message replaces the last one, so that many steps in a row show it once. */
function showStepAdded(): void {
  const message = i18n.t('workflow.stepAdded')
  closeToasts(message)
  showSuccess(message)
}

/** Adds a wait, or a pause until the user continues. */
export function insertSpecialStep(host: WorkflowHost, type: SpecialStep): void {
  addStep(host, host._ensureActiveScript(), workflowCreateSpecialStep(type, host._activeModule), {})
}

export function isSpecial(type: string | undefined): type is SpecialStep {
  return type === 'wait' || type === 'manual'
}

/** Completes the resource with what its tab knows of it now. A lane and start time that were given stay. */
function withTabData({ catalog }: WorkflowHost, given: CPResource): CPResource {
  const found = given.moduleId === 'workflow' ? null : catalog.resolveResource(given.moduleId, given.id, given.type)
  if (!found) return given
  const hasRaw = Object.keys(found.raw).length > 0
  const { laneId = found.laneId, startMs = found.startMs } = given
  return { ...given, ...found, raw: hasRaw ? found.raw : given.raw, laneId, startMs }
}

interface WantedPosition {
  readonly laneId?: unknown
  readonly startMs?: unknown
}

function addStep(host: WorkflowHost, script: WorkflowScript, newStep: PlayableStep, wanted: WantedPosition): void {
  const isTimeline = host._viewMode === 'timeline'
  const laneId = typeof wanted.laneId === 'string' && wanted.laneId ? wanted.laneId : 'track_1'
  const isPlaced = typeof wanted.startMs === 'number' && Number.isFinite(wanted.startMs)
  const nextFreeMs = isTimeline ? endOfLane(script, laneId) : 0
  const startMs = isPlaced ? lengthOr(wanted.startMs) : nextFreeMs
  const clip = { kind: 'step', data: normalizedStep({ ...newStep, laneId, startMs }) } as const
  addClips(host, script, [isTimeline ? withRoom(script, clip, clip.data) : clip])
  host._scrollStepIntoView(clip.data.id)
}

/** Returns the time in milliseconds at which the last step of the lane ends. */
function endOfLane({ steps }: WorkflowScript, laneId: string): number {
  const onLane = steps.filter(step => step.laneId === laneId)
  return onLane.reduce((end, step) => Math.max(end, step.startMs + stepLength(step)), 0)
}
