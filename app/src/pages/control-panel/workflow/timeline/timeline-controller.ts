/*
 * Sorts DOM events by class and hands them to the timeline. A press picks its drag from the
 * element under the pointer, and `followPointer` then runs that drag. Cards from the materials
 * come as browser drag events instead: they show a preview until a drop clears it and gives the
 * card to the host. Without a `box` nothing is handled.
 */
import { followPointer, type PointerDrag } from '../../../../utils/follow-pointer.ts'
import type { CPResource } from '../../resource.ts'
import { clipKeyFromEl } from '../clips/selection.ts'
import type { ClipPosition } from '../host.ts'
import { workflowReadDropPayload } from '../materials/drag-data.ts'
import type { WorkflowTimelineView } from './timeline.ts'
import { dragClips, dragEdge, dragFrame, dragPlayhead, type Edge } from './timeline-drags.ts'
import { pressKey } from './timeline-keys.ts'

const controls = 'button, input, select, textarea, a'

/**
 * Handles the pointer, the wheel and keys on the timeline. It listens on the element around the timeline, which redraws
 * don't replace.
 */
export class WorkflowTimelineController implements EventListenerObject {
  readonly #timeline: WorkflowTimelineView

  constructor(timeline: WorkflowTimelineView) {
    this.#timeline = timeline
  }

  handleEvent(event: Event): void {
    const timeline = this.#timeline
    if (!timeline.box) return
    if (event instanceof WheelEvent) {
      // Without Ctrl the event is left alone, so the browser scrolls as usual. With Ctrl it would
      // zoom the page, which `preventDefault` stops.
      if (!event.ctrlKey) return
      event.preventDefault()
      timeline.zoom(event)
    } else if (event instanceof KeyboardEvent) pressKey(timeline, event)
    else if (event instanceof DragEvent) this.#dragCard(event)
    else if (event instanceof PointerEvent) this.#pressPointer(event)
    else timeline.drawMissing()
  }

  #pressPointer(press: PointerEvent): void {
    const target = press.target as HTMLElement
    const { box } = this.#timeline
    // Buttons and links inside the timeline, such as the one that deletes a lane, must get their
    // click, so no drag starts on them.
    if (press.button !== 0 || !box || target.closest(controls) || isScrollbar(press, box)) return
    const drag = this.#dragAt(target, press)
    if (drag) followPointer(press, box, drag)
  }

  #dragAt(target: HTMLElement, press: PointerEvent): PointerDrag | null {
    const timeline = this.#timeline
    // The order matters: an edge belongs to a clip, so it is tested before the clip as a whole,
    // and the frame is what remains when nothing else is hit.
    if (target.closest('.cp-wf-playhead, .cp-wf-time-ruler')) return dragPlayhead(timeline)
    const clip = target.closest<HTMLElement>('[data-clip-kind]')
    const edge = target.closest<HTMLElement>('[data-resize-edge]')?.dataset.resizeEdge as Edge | undefined
    if (clip?.dataset.stepId && edge) return dragEdge(timeline, press, clip.dataset.stepId, edge)
    if (clip) return dragClips(timeline, press, clipKeyFromEl(clip))
    return dragFrame(timeline, press)
  }

  /** Handles a card that the user drags in from the materials. */
  #dragCard(event: DragEvent): void {
    const timeline = this.#timeline
    // Leaving counts as having no card. The preview then goes only if the pointer left the box,
    // not when it passed from one child to another.
    const resource = event.type === 'dragleave' ? null : this.#cardOf(event)
    if (resource) {
      // Browsers fire `drop` only where the drag events before it were cancelled.
      event.preventDefault()
      event.stopPropagation()
      const point = timeline.pointOf(event)
      const position = { laneId: timeline.laneAt(point), startMs: timeline.timeAt(point) }
      if (event.type === 'drop') this.#drop(resource, position)
      else timeline.showDrag({ kind: 'card', resource, position })
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'copy'
    } else if (!timeline.box?.contains(event.relatedTarget as Node | null)) timeline.showDrag(null)
  }

  #drop(resource: CPResource, position: ClipPosition): void {
    const { host } = this.#timeline
    this.#timeline.showDrag(null)
    // `#cardOf` prefers this field to the payload, so a card left here would be taken for the next
    // one dragged in.
    host._dragWorkflowResource = null
    host._addResourceToScript(resource, position)
  }

  #cardOf(event: DragEvent): CPResource | null {
    return this.#timeline.host._dragWorkflowResource ?? workflowReadDropPayload(event)
  }
}

/** True when the pointer is on a scroll bar, which the browser handles itself. */
function isScrollbar({ clientX, clientY }: PointerEvent, box: HTMLElement): boolean {
  // The rectangle includes the scroll bars, `clientWidth` and `clientHeight` don't. With `left`
  // 100 and `clientWidth` 800, an x of 900 or more is on the bar.
  const { left, top } = box.getBoundingClientRect()
  return clientX >= left + box.clientWidth || clientY >= top + box.clientHeight
}
