/*
 * Builds the `PointerDrag` objects that turn pointer movement into changes of the workflow. For
 * clips, edges and frames, `move` computes the result from the point of the press and shows it
 * through `showDrag`. `drop` takes what was last shown and saves it, and `cancel` only takes it
 * away. `EdgeScroll` scrolls meanwhile and has to be stopped before the drag ends. The playhead is
 * moved directly, without a preview.
 */
import { i18n } from '../../../../services/i18n.ts'
import type { PointerDrag } from '../../../../utils/follow-pointer.ts'
import {
  clipAt,
  duplicateSelectedClips,
  moveSelectedClips,
  placeClip,
  selectedClips,
  shiftWithin,
} from '../clips/actions.ts'
import { setSelected } from '../clips/selection.ts'
import { stepLength } from '../timeline-model.ts'
import { EdgeScroll } from './edge-scroll.ts'
import { frameBetween } from './geometry.ts'
import type { WorkflowTimelineView } from './timeline.ts'
import { clipsInFrame } from './timeline-layout.ts'

/** Drags on the timeline: of clips, of a step's edge, of the selection frame and of the playhead. */

const clickSlack = 4

/** Drags the selected clips. With Ctrl, copies are dragged and the clips stay. */
export function dragClips(timeline: WorkflowTimelineView, press: PointerEvent, key: string): PointerDrag {
  const { host } = timeline
  // Fixed at the press: letting go of Ctrl during the drag changes nothing.
  const isCopy = press.ctrlKey
  // A clip that is already selected keeps the whole selection, so that all selected clips move
  // together. Any other clip becomes the only one selected.
  const select = () => host._selectedStepIds.has(key) || setSelected(host, [key])
  // A click with Ctrl adds the clip to the selection, so the selection changes only when a drag begins
  if (!isCopy) select()
  const from = timeline.pointOf(press)
  const edges = new EdgeScroll(timeline)
  return {
    slack: clickSlack,
    move(event) {
      select()
      const point = timeline.pointOf(event)
      const clips = selectedClips(host)
      // Pixels divided by the scale give milliseconds: 60 pixels at a scale of 0.12 are 500 ms,
      // which `shiftWithin` gets along with the clips.
      timeline.showDrag({
        kind: 'clips',
        keys: host._selectedStepIds,
        isCopy,
        shiftMs: shiftWithin(clips, (point.x - from.x) / host._timelineScale()),
        laneId: clips.length > 1 ? null : timeline.laneAt(point),
      })
      // While the pointer rests near an edge no new events come, so `move` is run again with the
      // last one as the timeline scrolls.
      edges.scrollNearEdge(event, () => this.move(event))
    },
    drop() {
      // Stopped first, as another scroll step would call `move` and show the drag again.
      edges.stop()
      const dragged = endDrag(timeline)
      if (dragged?.kind !== 'clips') return
      const { shiftMs, laneId } = dragged
      if (laneId === null) {
        return isCopy ? duplicateSelectedClips(host, shiftMs) : moveSelectedClips(host, shiftMs)
      }
      // The start is read anew from the current script, and the shift is added to it.
      const clip = clipAt(host._currentScript(), key)
      const startMs = (clip?.data.startMs ?? 0) + shiftMs
      placeClip(host, key, { laneId, startMs }, isCopy ? 'copy' : 'move')
    },
    // The selection made by the drag stays. Only the preview goes.
    cancel() {
      edges.stop()
      endDrag(timeline)
    },
  }
}

export type Edge = 'left' | 'right'

/** Drags the start or the end of a step. The step may then overlap its neighbours. */
export function dragEdge(
  timeline: WorkflowTimelineView,
  press: PointerEvent,
  stepId: string,
  edge: Edge,
): PointerDrag | null {
  const { host } = timeline
  const step = host._currentScript()?.steps.find(({ id }) => id === stepId)
  // With null the controller starts no drag at all, so the press doesn't move the clip either.
  if (!step || host._stepHasFixedDuration(step)) return null
  const from = timeline.pointOf(press)
  const edges = new EdgeScroll(timeline)
  return {
    slack: 1,
    move(event) {
      // Measured from the press and applied to the times the step had then, so rounding doesn't
      // add up over many moves.
      const change = Math.round((timeline.pointOf(event).x - from.x) / host._timelineScale())
      const times = resized({ startMs: step.startMs, durationMs: stepLength(step) }, edge, change)
      timeline.showDrag({ kind: 'edge', stepId, ...times })
      edges.scrollNearEdge(event, () => this.move(event))
    },
    drop() {
      edges.stop()
      const dragged = endDrag(timeline)
      // Read again at the drop, so that changes made to other steps during the drag are kept.
      const script = host._currentScript()
      if (dragged?.kind !== 'edge' || !script) return
      const { startMs, durationMs } = dragged
      const steps = script.steps.map(other => (other.id === stepId ? { ...other, startMs, durationMs } : other))
      host.store.updateScript(script.id, { steps })
      host._renderWithScroll(true)
    },
    cancel() {
      edges.stop()
      endDrag(timeline)
    },
  }
}

interface Times {
  readonly startMs: number
  readonly durationMs: number
}

const minStepMs = 50

/** Moves one edge of a step. The other edge stays. */
export function resized({ startMs, durationMs }: Times, edge: Edge, changeMs: number): Times {
  // A step shorter than the minimum is treated as 50 ms long.
  const length = Math.max(minStepMs, durationMs)
  if (edge === 'right') return { startMs, durationMs: Math.max(minStepMs, length + changeMs) }
  // The start can't go below 0 nor closer than 50 ms to the end. For a start of 200 and a length
  // of 1000, a change of -500 becomes -200, giving 0 and 1200. A change of 2000 becomes 950,
  // giving 1150 and 50.
  const shift = Math.min(length - minStepMs, Math.max(-startMs, changeMs))
  return { startMs: startMs + shift, durationMs: length - shift }
}

/** Drags a selection frame. A click beside all clips clears the selection. */
export function dragFrame(timeline: WorkflowTimelineView, press: PointerEvent): PointerDrag {
  const { host } = timeline
  const from = timeline.pointOf(press)
  // A copy of the keys, for `cancel` to restore, since each move replaces the selection.
  const before = [...host._selectedStepIds]
  const edges = new EdgeScroll(timeline)
  return {
    slack: 0,
    move(event) {
      const frame = frameBetween(from, timeline.pointOf(event))
      const keys = clipsInFrame(host._currentScript(), host._timelineScale(), frame)
      // The selection is exactly what the frame touches now. A frame that touches nothing clears
      // it.
      setSelected(host, keys)
      timeline.showDrag({ kind: 'frame', frame })
      edges.scrollNearEdge(event, () => this.move(event))
    },
    drop() {
      edges.stop()
      endDrag(timeline)
    },
    cancel() {
      edges.stop()
      setSelected(host, before)
      endDrag(timeline)
    },
  }
}

/** Drags the playhead. Null while the workflow plays, which moves the playhead itself. */
export function dragPlayhead(timeline: WorkflowTimelineView): PointerDrag | null {
  const { host, playhead } = timeline
  if (playhead.isPlaying) {
    host._showWorkflowNotice(i18n.t('workflow.playheadBusy'), 'warning')
    return null
  }
  const before = playhead.timeMs
  return {
    slack: 0,
    move(event) {
      // Nothing is saved until the drop, so `cancel` only has to move the playhead back.
      playhead.moveTo(timeline.timeAt(timeline.pointOf(event)))
    },
    drop: () => playhead.save(),
    cancel: () => playhead.moveTo(before),
  }
}

function endDrag(timeline: WorkflowTimelineView) {
  // Read before `showDrag(null)` takes it away, so that `drop` can save what was shown.
  const dragged = timeline.dragged
  timeline.showDrag(null)
  return dragged
}
