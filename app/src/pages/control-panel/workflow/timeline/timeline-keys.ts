import { chosenClips, WorkflowTimelineActions } from '../clips/actions.ts'
import { type Clip, clipsOf, keyOf } from '../clips/clip.ts'
import { WorkflowTimelineSelection } from '../clips/selection.ts'
import type { WorkflowScript } from '../records.ts'
import { WorkflowTimelineModel } from '../timeline-model.ts'
import type { Timeline } from './timeline.ts'

type Direction = 'left' | 'right' | 'up' | 'down'

const directions: Readonly<Partial<Record<string, Direction>>> = {
  ArrowLeft: 'left',
  ArrowRight: 'right',
  ArrowUp: 'up',
  ArrowDown: 'down',
}

/** Milliseconds that one press moves a clip or the playhead; with Shift, for the last touch. */
const [stride, fineStride] = [100, 10]

/** The arrows choose the next clip, and with Alt they move what is chosen. On the playhead they move the playhead. */
export function timelineKeys(timeline: Timeline, event: KeyboardEvent): void {
  const direction = directions[event.key]
  const isOnPlayhead = (event.target as HTMLElement).matches('.cp-wf-playhead')
  if (event.ctrlKey || event.metaKey || !(direction ? press(direction) : pressOther())) return
  event.preventDefault()
  event.stopPropagation()

  function press(to: Direction): boolean {
    const step = (event.shiftKey ? fineStride : stride) * (to === 'left' ? -1 : 1)
    if (isOnPlayhead) return to === 'left' || to === 'right' ? movePlayhead(timeline, step) : false
    if (!event.altKey) choose(timeline, to)
    else if (to === 'left' || to === 'right') WorkflowTimelineActions.moveSelectedClipsByDelta(timeline.host, step)
    else changeLane(timeline, to)
    return true
  }

  function pressOther(): boolean {
    if (isOnPlayhead) return event.key === 'Home' && movePlayhead(timeline, Number.NEGATIVE_INFINITY)
    const { _selectedStepId: stepId } = timeline.host
    if (event.key !== 'Enter' || !stepId || event.repeat) return false
    timeline.host._openEditor(stepId)
    return true
  }
}

function movePlayhead({ playhead }: Timeline, byMs: number): boolean {
  if (playhead.isPlaying) return false
  playhead.moveTo(Math.max(0, playhead.timeMs + byMs))
  playhead.save()
  return true
}

function choose(timeline: Timeline, to: Direction): void {
  const { host } = timeline
  const chosen = chosenClips(host)[0] ?? null
  const next = neighbourOf(host._editedScript(), chosen, to)
  if (!next) return
  WorkflowTimelineSelection.setSelected(host, [keyOf(next)])
  timeline.reveal(next)
}

/** A single clip goes to the next lane; several keep theirs, as when they are dragged. */
function changeLane({ host }: Timeline, to: 'up' | 'down'): void {
  const [clip, ...others] = chosenClips(host)
  const lanes = WorkflowTimelineModel.timelineLanes(host._editedScript())
  const lane = lanes[lanes.findIndex(({ id }) => id === clip?.data.laneId) + (to === 'up' ? -1 : 1)]
  if (!clip || !lane || others.length > 0) return
  const { moveStepInTimeline, moveAudioInTimeline } = WorkflowTimelineActions
  const move = clip.kind === 'step' ? moveStepInTimeline : moveAudioInTimeline
  move(host, clip.data.id, lane.id, clip.data.startMs)
}

/** On the same lane the one before or behind it, else the nearest in time on the next lane that has any. */
export function neighbourOf(script: WorkflowScript | null, clip: Clip | null, to: Direction): Clip | null {
  const clips = [...clipsOf(script)].sort((one, other) => one.data.startMs - other.data.startMs)
  if (!clip) return clips[0] ?? null
  const onLane = (laneId: string) => clips.filter(({ data }) => data.laneId === laneId)
  if (to === 'left' || to === 'right') {
    const row = onLane(clip.data.laneId)
    return row[row.findIndex(({ data }) => data === clip.data) + (to === 'left' ? -1 : 1)] ?? null
  }
  const lanes = WorkflowTimelineModel.timelineLanes(script).map(({ id }) => id)
  const own = lanes.indexOf(clip.data.laneId)
  const others = to === 'up' ? lanes.slice(0, own).reverse() : lanes.slice(own + 1)
  const row = others.map(onLane).find(({ length }) => length > 0) ?? []
  const distance = ({ data }: Clip) => Math.abs(data.startMs - clip.data.startMs)
  return row.reduce<Clip | null>((best, other) => (best && distance(best) <= distance(other) ? best : other), null)
}
