/*
 * Turns a press on the timeline into a grip, whose `move`, `drop` and `cancel` carry the drag to
 * its end. While clips or a step's edge are dragged, `move` only passes a description to
 * `timeline.hold`, and `drop` writes the last one held to the script. The selection frame changes
 * the selection as it grows, and the playhead moves at once, so their `cancel` restores what was
 * noted at the press. Distances are measured from the point of the press, not from the previous
 * event.
 */
import { i18n } from '../../../../services/i18n.ts'
import type { Grip } from '../../../../utils/follow-pointer.ts'
import {
  chosenClips,
  clipAt,
  duplicateSelectedClips,
  moveSelectedClips,
  placeClip,
  shiftWithin,
} from '../clips/actions.ts'
import { setSelected } from '../clips/selection.ts'
import { stepLength } from '../timeline-model.ts'
import { EdgeScroll } from './edge-scroll.ts'
import { frameBetween } from './geometry.ts'
import { clipsInFrame } from './picture.ts'
import type { WorkflowTimelineView } from './timeline.ts'

/** What a press on the timeline takes hold of. */

const clickSlack = 4

/** With Ctrl held the clips stay, and copies of them go along. */
export function gripClips(timeline: WorkflowTimelineView, press: PointerEvent, key: string): Grip {
  const { host } = timeline
  // Read once at the press: letting go of Ctrl during the drag doesn't turn the copy into a move.
  const isCopy = press.ctrlKey
  // A clip that is already selected keeps the whole selection, so that the group moves together.
  // Any other clip replaces it.
  const select = () => host._selectedStepIds.has(key) || setSelected(host, [key])
  // A click with Ctrl may still be meant to choose one more
  if (!isCopy) select()
  const from = timeline.pointOf(press)
  const edges = new EdgeScroll(timeline)
  return {
    slack: clickSlack,
    move(event) {
      // A press with Ctrl hasn't selected the clip yet, and `chosenClips` below depends on the
      // selection.
      select()
      const point = timeline.pointOf(event)
      const clips = chosenClips(host)
      // Pixels become milliseconds through the scale: 50 pixels at 0.1 are 500 ms. Several clips
      // get no lane, so each keeps its own.
      timeline.hold({
        kind: 'clips',
        keys: host._selectedStepIds,
        isCopy,
        shiftMs: shiftWithin(clips, (point.x - from.x) / host._timelineScale()),
        laneId: clips.length > 1 ? null : timeline.laneAt(point),
      })
      // Scrolling puts other content under a resting pointer, so the same event is evaluated
      // again. `this` is the grip, so `move` must be called as its method.
      edges.approach(event, () => this.move(event))
    },
    drop() {
      edges.leave()
      const held = letGo(timeline)
      if (held?.kind !== 'clips') return
      const { shiftMs, laneId } = held
      if (laneId === null) {
        return isCopy ? duplicateSelectedClips(host, shiftMs) : moveSelectedClips(host, shiftMs)
      }
      const clip = clipAt(host._currentScript(), key)
      // A single clip is placed by its absolute start: 2000 ms with a shift of -300 gives 1700.
      const startMs = (clip?.data.startMs ?? 0) + shiftMs
      placeClip(host, key, { laneId, startMs }, isCopy ? 'copy' : 'move')
    },
    cancel() {
      edges.leave()
      letGo(timeline)
    },
  }
}

export type Edge = 'left' | 'right'

/** It may come to lie over its neighbours. */
export function gripEdge(timeline: WorkflowTimelineView, press: PointerEvent, stepId: string, edge: Edge): Grip | null {
  const { host } = timeline
  const step = host._currentScript()?.steps.find(({ id }) => id === stepId)
  if (!step || host._stepHasFixedDuration(step)) return null
  const from = timeline.pointOf(press)
  const edges = new EdgeScroll(timeline)
  return {
    slack: 1,
    move(event) {
      const change = Math.round((timeline.pointOf(event).x - from.x) / host._timelineScale())
      // Starts from the step as it was at the press, so repeated moves don't add up.
      const times = resized({ startMs: step.startMs, durationMs: stepLength(step) }, edge, change)
      timeline.hold({ kind: 'edge', stepId, ...times })
      edges.approach(event, () => this.move(event))
    },
    drop() {
      edges.leave()
      const held = letGo(timeline)
      const script = host._currentScript()
      if (held?.kind !== 'edge' || !script) return
      const { startMs, durationMs } = held
      // Replaces only the two times, in the script as it is at the drop.
      const steps = script.steps.map(other => (other.id === stepId ? { ...other, startMs, durationMs } : other))
      host.store.updateScript(script.id, { steps })
      host._renderWithScroll(true)
    },
    cancel() {
      edges.leave()
      letGo(timeline)
    },
  }
}

interface Times {
  readonly startMs: number
  readonly durationMs: number
}

const shortest = 50

/** The other end stays where it is. */
export function resized({ startMs, durationMs }: Times, edge: Edge, changeMs: number): Times {
  // Raised first, because a shorter length would make the upper limit of `shift` negative.
  const length = Math.max(shortest, durationMs)
  if (edge === 'right') return { startMs, durationMs: Math.max(shortest, length + changeMs) }
  // Stops at the timeline's start and at the shortest length. From start 200 and duration 1000, a
  // change of -500 gives 0 and 1200, and one of 980 gives 1150 and 50. The end stays at 1200.
  const shift = Math.min(length - shortest, Math.max(-startMs, changeMs))
  return { startMs: startMs + shift, durationMs: length - shift }
}

/** Draws a frame around what is to be chosen. A click beside all clips chooses nothing. */
export function gripFrame(timeline: WorkflowTimelineView, press: PointerEvent): Grip {
  const { host } = timeline
  const from = timeline.pointOf(press)
  // A copy for `cancel`, because each move selects anew.
  const before = [...host._selectedStepIds]
  const edges = new EdgeScroll(timeline)
  return {
    slack: 0,
    move(event) {
      const frame = frameBetween(from, timeline.pointOf(event))
      const keys = clipsInFrame(host._currentScript(), host._timelineScale(), frame)
      setSelected(host, keys)
      timeline.hold({ kind: 'frame', frame })
      edges.approach(event, () => this.move(event))
    },
    drop() {
      edges.leave()
      letGo(timeline)
    },
    cancel() {
      edges.leave()
      setSelected(host, before)
      letGo(timeline)
    },
  }
}

/** Null while the workflow plays: then the show leads the playhead. */
export function gripPlayhead(timeline: WorkflowTimelineView): Grip | null {
  const { host, playhead } = timeline
  if (playhead.isPlaying) {
    host._showWorkflowNotice(i18n.t('workflow.playheadBusy'), 'warning')
    return null
  }
  const before = playhead.timeMs
  return {
    slack: 0,
    move(event) {
      // Changes the script's time directly; only `save` on drop passes it to the store.
      playhead.moveTo(timeline.timeAt(timeline.pointOf(event)))
    },
    drop: () => playhead.save(),
    cancel: () => playhead.moveTo(before),
  }
}

function letGo(timeline: WorkflowTimelineView) {
  // Has to be read before `hold(null)` replaces it.
  const held = timeline.inHand
  timeline.hold(null)
  return held
}
