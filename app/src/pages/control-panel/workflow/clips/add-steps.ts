import { i18n } from '../../../../services/i18n.ts'
import { closeToasts, showSuccess } from '../../../../utils/toast.ts'
import type { CPResource } from '../../resource.ts'
import type { ClipPlace, WorkflowHost } from '../host.ts'
import { normalizedStep } from '../normalize.ts'
import { workflowCreateSpecialStep, workflowCreateStepFromResource } from '../step-factory.ts'
import { stepLength } from '../timeline-model.ts'
import { lengthOr } from '../values.ts'
import type { PlayableStep, WorkflowScript } from '../workflow-records.ts'
import { addClips, withRoom } from './actions.ts'

export type SpecialStep = 'wait' | 'manual'

/** As a new step behind the others of its lane, or where it was dropped. */
export function addResource(host: WorkflowHost, given: CPResource, place: Partial<ClipPlace> = {}): true {
  const script = host._ensureActiveScript()
  const resource = asItsTabKnowsIt(host, given)
  const { type } = resource
  const step = isSpecial(type)
    ? workflowCreateSpecialStep(type, host._activeModule)
    : workflowCreateStepFromResource(resource, host._activeModule, host.catalog)
  add(host, script, step, { laneId: resource.laneId, startMs: resource.startMs, ...place })
  tellOfStep()
  return true
}

/** Once for many steps in a row. */
function tellOfStep(): void {
  const message = i18n.t('workflow.stepAdded')
  closeToasts(message)
  showSuccess(message)
}

/** A wait, or a pause until the user goes on. */
export function insertSpecialStep(host: WorkflowHost, type: SpecialStep): void {
  add(host, host._ensureActiveScript(), workflowCreateSpecialStep(type, host._activeModule), {})
}

export function isSpecial(type: string | undefined): type is SpecialStep {
  return type === 'wait' || type === 'manual'
}

/** The tab's word counts, except for what only a workflow knows. */
function asItsTabKnowsIt({ catalog }: WorkflowHost, given: CPResource): CPResource {
  const found = given.moduleId === 'workflow' ? null : catalog.resolveResource(given.moduleId, given.id, given.type)
  if (!found) return given
  const hasRaw = Object.keys(found.raw).length > 0
  const { laneId = found.laneId, startMs = found.startMs } = given
  return { ...given, ...found, raw: hasRaw ? found.raw : given.raw, laneId, startMs }
}

interface WantedPlace {
  readonly laneId?: unknown
  readonly startMs?: unknown
}

function add(host: WorkflowHost, script: WorkflowScript, made: PlayableStep, wanted: WantedPlace): void {
  const isTimeline = host._viewMode === 'timeline'
  const laneId = typeof wanted.laneId === 'string' && wanted.laneId ? wanted.laneId : 'track_1'
  const isPlaced = typeof wanted.startMs === 'number' && Number.isFinite(wanted.startMs)
  const startMs = isPlaced ? lengthOr(wanted.startMs) : isTimeline ? endOfLane(script, laneId) : 0
  const clip = { kind: 'step', data: normalizedStep({ ...made, laneId, startMs }) } as const
  addClips(host, script, [isTimeline ? withRoom(script, clip, clip.data) : clip])
  host._scrollStepIntoView(clip.data.id)
}

/** Of its steps. Where music is in the way, the next free lane is taken. */
function endOfLane({ steps }: WorkflowScript, laneId: string): number {
  return steps.reduce((end, step) => (step.laneId === laneId ? Math.max(end, step.startMs + stepLength(step)) : end), 0)
}
