import { moveSelectedClips, placeClip, selectedClips } from '../clips/actions.ts'
import { type Clip, clipsOf, keyOf } from '../clips/clip.ts'
import { setSelected } from '../clips/selection.ts'
import type { WorkflowHost } from '../host.ts'
import { timelineLanes } from '../timeline-model.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import type { WorkflowTimelineView } from './timeline.ts'

type Direction = 'left' | 'right' | 'up' | 'down'

const directions: Readonly<Partial<Record<string, Direction>>> = {
  ArrowLeft: 'left',
  ArrowRight: 'right',
  ArrowUp: 'up',
  ArrowDown: 'down',
}

/** Milliseconds by which an arrow key moves a clip or the playhead: alone, and with Shift. */
const [stride, fineStride] = [100, 10]

/**
 * Handles the arrow keys. They select the next clip, with Alt they move the selected clips, and while the playhead has
 * the focus they move the playhead.
 */
export function pressKey(timeline: WorkflowTimelineView, event: KeyboardEvent): void {
  if (event.ctrlKey || event.metaKey) return
  const isOnPlayhead = (event.target as HTMLElement).matches('.cp-wf-playhead')
  const isHandled = isOnPlayhead ? pressOnPlayhead(timeline, event) : pressOnClips(timeline, event)
  if (!isHandled) return
  event.preventDefault()
  event.stopPropagation()
}

function pressOnClips(timeline: WorkflowTimelineView, event: KeyboardEvent): boolean {
  const { host } = timeline
  const to = directions[event.key]
  if (!to) return event.key === 'Enter' && !event.repeat && host._openEditor(host._selectedStepId)
  if (event.altKey) shift(host, event, to)
  else selectNeighbour(host, to)
  // The selected clip may be out of view now
  const [selected] = selectedClips(host)
  if (selected) timeline.reveal(selected)
  return true
}

function shift(host: WorkflowHost, event: KeyboardEvent, to: Direction): void {
  if (to === 'up' || to === 'down') changeLane(host, to)
  else moveSelectedClips(host, strideOf(event, to))
}

function pressOnPlayhead({ playhead }: WorkflowTimelineView, event: KeyboardEvent): boolean {
  const to = directions[event.key]
  const byMs = to && strideOf(event, to)
  if (!byMs || playhead.isPlaying) return false
  playhead.moveTo(Math.max(0, playhead.timeMs + byMs))
  playhead.save()
  return true
}

/** Returns by how many milliseconds the key moves something. 0 for up and down. */
function strideOf({ shiftKey }: KeyboardEvent, to: Direction): number {
  const factors = { left: -1, right: 1, up: 0, down: 0 }
  return factors[to] * (shiftKey ? fineStride : stride)
}

function selectNeighbour(host: WorkflowHost, to: Direction): void {
  const next = neighbourOf(host._currentScript(), selectedClips(host)[0] ?? null, to)
  if (next) setSelected(host, [keyOf(next)])
}

/** Moves a single selected clip to the next lane. Several clips keep their lanes, as in a drag. */
function changeLane(host: WorkflowHost, to: 'up' | 'down'): void {
  const [clip, ...others] = selectedClips(host)
  const lanes = timelineLanes(host._currentScript())
  const lane = lanes[lanes.findIndex(({ id }) => id === clip?.data.laneId) + (to === 'up' ? -1 : 1)]
  if (!clip || !lane || others.length > 0) return
  placeClip(host, keyOf(clip), { laneId: lane.id, startMs: clip.data.startMs }, 'move')
}

/**
 * Returns the next clip in a direction: on the same lane for left and right, else the nearest in time on the next lane
 * with clips.
 */
function neighbourOf(script: WorkflowScript | null, clip: Clip | null, to: Direction): Clip | null {
  const clips = [...clipsOf(script)].sort((one, other) => one.data.startMs - other.data.startMs)
  if (!clip) return clips[0] ?? null
  const onLane = (laneId: string) => clips.filter(({ data }) => data.laneId === laneId)
  if (to === 'left' || to === 'right') {
    const row = onLane(clip.data.laneId)
    return row[row.findIndex(({ data }) => data === clip.data) + (to === 'left' ? -1 : 1)] ?? null
  }
  const lanes = timelineLanes(script).map(({ id }) => id)
  const own = lanes.indexOf(clip.data.laneId)
  const others = to === 'up' ? lanes.slice(0, own).reverse() : lanes.slice(own + 1)
  const row = others.map(onLane).find(({ length }) => length > 0) ?? []
  const distance = ({ data }: Clip) => Math.abs(data.startMs - clip.data.startMs)
  return row.reduce<Clip | null>((best, other) => (best && distance(best) <= distance(other) ? best : other), null)
}
