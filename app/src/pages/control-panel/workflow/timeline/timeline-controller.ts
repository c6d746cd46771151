import { followPointer, type Grip } from '../../../../utils/follow-pointer.ts'
import type { CPResource } from '../../resource.ts'
import { clipKeyFromEl } from '../clips/selection.ts'
import type { ClipPlace } from '../host.ts'
import { workflowReadDropPayload } from '../materials/drag-data.ts'
import { type Edge, gripClips, gripEdge, gripFrame, gripPlayhead } from './grips.ts'
import type { WorkflowTimelineView } from './timeline.ts'
import { pressKey } from './timeline-keys.ts'

const controls = 'button, input, select, textarea, a'

/** Pointer, wheel and keys on the timeline. It listens at the box around it, whatever is drawn inside. */
export class WorkflowTimelineController implements EventListenerObject {
  readonly #timeline: WorkflowTimelineView

  constructor(timeline: WorkflowTimelineView) {
    this.#timeline = timeline
  }

  handleEvent(event: Event): void {
    const timeline = this.#timeline
    if (!timeline.box) return
    if (event instanceof WheelEvent) {
      if (!event.ctrlKey) return
      event.preventDefault()
      timeline.zoom(event)
    } else if (event instanceof KeyboardEvent) pressKey(timeline, event)
    else if (event instanceof DragEvent) this.#carry(event)
    else if (event instanceof PointerEvent) this.#press(event)
    else timeline.lookAgain()
  }

  #press(press: PointerEvent): void {
    const target = press.target as HTMLElement
    const { box } = this.#timeline
    if (press.button !== 0 || !box || target.closest(controls) || isScrollbar(press, box)) return
    const grip = this.#gripAt(target, press)
    if (grip) followPointer(press, box, grip)
  }

  #gripAt(target: HTMLElement, press: PointerEvent): Grip | null {
    const timeline = this.#timeline
    if (target.closest('.cp-wf-playhead, .cp-wf-time-ruler')) return gripPlayhead(timeline)
    const clip = target.closest<HTMLElement>('[data-clip-kind]')
    const edge = target.closest<HTMLElement>('[data-resize-edge]')?.dataset.resizeEdge as Edge | undefined
    if (clip?.dataset.stepId && edge) return gripEdge(timeline, press, clip.dataset.stepId, edge)
    if (clip) return gripClips(timeline, press, clipKeyFromEl(clip))
    return gripFrame(timeline, press)
  }

  /** A card of another tab is dragged in. */
  #carry(event: DragEvent): void {
    const timeline = this.#timeline
    const resource = event.type === 'dragleave' ? null : this.#cardOf(event)
    if (resource) {
      event.preventDefault()
      event.stopPropagation()
      const point = timeline.pointOf(event)
      const place = { laneId: timeline.laneAt(point), startMs: timeline.timeAt(point) }
      if (event.type === 'drop') this.#drop(resource, place)
      else timeline.hold({ kind: 'card', resource, place })
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'copy'
    } else if (!timeline.box?.contains(event.relatedTarget as Node | null)) timeline.hold(null)
  }

  #drop(resource: CPResource, place: ClipPlace): void {
    const { host } = this.#timeline
    this.#timeline.hold(null)
    host._dragWorkflowResource = null
    host._addResourceToScript(resource, place)
  }

  #cardOf(event: DragEvent): CPResource | null {
    return this.#timeline.host._dragWorkflowResource ?? workflowReadDropPayload(event)
  }
}

/** A press on it belongs to the browser. */
function isScrollbar({ clientX, clientY }: PointerEvent, box: HTMLElement): boolean {
  const { left, top } = box.getBoundingClientRect()
  return clientX >= left + box.clientWidth || clientY >= top + box.clientHeight
}
