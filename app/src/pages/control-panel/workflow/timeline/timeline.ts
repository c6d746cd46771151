import { render } from 'lit-html'
import { clamp } from '../../../../../../shared/numbers.ts'
import type { Clip } from '../clips/clip.ts'
import type { WorkflowHost } from '../host.ts'
import { timelineLanes } from '../timeline-model.ts'
import {
  type Frame,
  labelWidth,
  laneHeightOf,
  type Point,
  rulerHeight,
  spanOfClip,
  spanOnPage,
  zoomedScale,
} from './geometry.ts'
import { Playhead } from './playhead.ts'
import { type Dragged, timelineLayout } from './timeline-layout.ts'
import { timelineView } from './timeline-view.ts'

/** Pixels that are rendered beyond the view, so that scrolling seldom has to render more. */
const margin = { x: 300, y: 90 }
const noMargin = { x: 0, y: 0 }

interface LongClip {
  readonly element: HTMLElement
  readonly left: number
  readonly right: number
}

/** Renders the visible part of the timeline, with what the user is dragging. */
export class WorkflowTimelineView {
  readonly host: WorkflowHost
  readonly playhead: Playhead
  readonly #findBox: () => HTMLElement | null
  #dragged: Dragged | null = null
  #drawn: Frame | null = null
  #longClips: readonly LongClip[] = []
  #isOpening = false

  constructor(host: WorkflowHost, findBox: () => HTMLElement | null) {
    this.host = host
    this.#findBox = findBox
    this.playhead = new Playhead(host, this)
  }

  /** The scrolling element. Null while the page shows no timeline. */
  get box(): HTMLElement | null {
    return this.host._viewMode === 'timeline' ? this.#findBox() : null
  }

  get dragged(): Dragged | null {
    return this.#dragged
  }

  get isDragging(): boolean {
    return this.#dragged !== null
  }

  showDrag(dragged: Dragged | null): void {
    this.#dragged = dragged
    this.draw()
  }

  /**
   * Scrolls the playhead into view with the next drawing. The old scroll position may lie beyond the end of a workflow
   * that was just opened.
   */
  openAtPlayhead(): void {
    this.#isOpening = true
  }

  draw(): void {
    const { box } = this
    if (box) this.#drawAt(box, this.#isOpening ? this.playhead.scrollLeftToShow(box) : box.scrollLeft)
    else this.#release()
  }

  /**
   * Draws the part of the timeline at `scrollLeft`, then scrolls there. Scrolling first would draw everything twice.
   */
  #drawAt(box: HTMLElement, scrollLeft: number): void {
    this.#isOpening = false
    const isElsewhere = box.scrollLeft !== scrollLeft
    this.#draw(box, frameAround(box, margin, scrollLeft), scrollLeft)
    if (isElsewhere) box.scrollLeft = scrollLeft
  }

  /** Releases the removed elements, which would keep the whole removed page in memory. */
  #release(): void {
    this.#longClips = []
    this.playhead.release()
  }

  /** Draws the part of the timeline that lies in the frame. */
  #draw(box: HTMLElement, frame: Frame, scrollLeft: number): void {
    const { host } = this
    this.#drawn = frame
    const layout = timelineLayout(host._currentScript(), host._timelineScale(), frame, this.#dragged)
    render(timelineView(host, layout, this.#dragged), box)
    this.#longClips = longClipsIn(box)
    this.#keepTextsInView(scrollLeft)
    this.playhead.show()
  }

  /** Draws the missing parts after the timeline was scrolled or resized. */
  drawMissing(): void {
    const { box } = this
    const drawn = this.#drawn
    if (!box || !drawn) return
    const visible = frameAround(box, noMargin)
    const isDrawn =
      visible.left >= drawn.left &&
      visible.right <= drawn.right &&
      visible.top >= drawn.top &&
      visible.bottom <= drawn.bottom
    if (isDrawn) this.#keepTextsInView(box.scrollLeft)
    else this.draw()
  }

  /**
   * Keeps a clip's text in view while its left edge is scrolled out. Only these clips are sticky, since sticky texts
   * take compositing layers.
   */
  #keepTextsInView(from: number): void {
    for (const { element, left, right } of this.#longClips) {
      element.classList.toggle('is-cut', left < from && from < right)
    }
  }

  /** Zooms by one notch of the mouse wheel. The time under the pointer stays there. */
  zoom(event: WheelEvent): void {
    const { box, host } = this
    const before = host._timelineScale()
    const scale = zoomedScale(before, event.deltaY)
    if (!box || scale === null) return
    const { x } = this.pointOf(event)
    host._uiState.timelineScale = scale
    host._saveUiState()
    this.#drawAt(box, Math.max(0, box.scrollLeft + (x / before) * scale - x))
  }

  // Positions

  /** Returns the pointer's position in pixels from the top left corner of the lanes. */
  pointOf({ clientX, clientY }: { readonly clientX: number; readonly clientY: number }): Point {
    const { box } = this
    if (!box) return { x: 0, y: 0 }
    const { left, top } = box.getBoundingClientRect()
    return { x: clientX - left + box.scrollLeft - labelWidth, y: clientY - top + box.scrollTop - rulerHeight }
  }

  timeAt({ x }: Point): number {
    return Math.max(0, Math.round(x / this.host._timelineScale()))
  }

  /** Returns the id of the lane at this position, or of the nearest lane. */
  laneAt({ y }: Point): string {
    const lanes = timelineLanes(this.host._currentScript())
    const index = Math.floor(y / laneHeightOf(this.host._timelineScale()))
    return lanes[clamp(index, 0, lanes.length - 1)]?.id ?? 'track_1'
  }

  /** Scrolls just far enough to show the clip. While the workflow plays, the playhead decides what is in view. */
  reveal(clip: Clip): void {
    const { box, host } = this
    if (!box || this.isDragging) return
    const scale = host._timelineScale()
    const laneHeight = laneHeightOf(scale)
    const lanes = timelineLanes(host._currentScript())
    const top = lanes.findIndex(({ id }) => id === clip.data.laneId) * laneHeight
    const { left, width } = spanOfClip(clip, scale)
    const visible = frameAround(box, noMargin)
    const distance = {
      left: shortestScroll(left, left + width, visible.left, visible.right),
      top: shortestScroll(top, top + laneHeight, visible.top, visible.bottom),
    }
    if (this.playhead.isPlaying) this.playhead.scrollToLane(distance.top)
    else if (distance.left !== 0 || distance.top !== 0) this.#scrollSmoothly(box, distance)
  }

  #scrollSmoothly(box: HTMLElement, distance: { readonly left: number; readonly top: number }): void {
    this.#draw(box, frameAlong(frameAround(box), distance), box.scrollLeft)
    box.scrollBy({ ...distance, behavior: 'smooth' })
  }
}

/** Returns the clips that are wide enough for a text that stays in view. */
function longClipsIn(box: HTMLElement): readonly LongClip[] {
  return Array.from(box.querySelectorAll<HTMLElement>('.cp-wf-timeline-clip:not(.is-compact)'), element => {
    const { left, width } = spanOnPage(element)
    return { element, left, right: left + width }
  })
}

/** Returns the visible part of the lanes, extended by `beyond` pixels on each side. */
function frameAround(box: HTMLElement, beyond: Point = margin, left = box.scrollLeft): Frame {
  const { scrollTop: top, clientWidth, clientHeight } = box
  return {
    left: Math.max(0, left - beyond.x),
    top: Math.max(0, top - beyond.y),
    right: left + clientWidth - labelWidth + beyond.x,
    bottom: top + clientHeight - rulerHeight + beyond.y,
  }
}

/**
 * Extends the frame by everything that a smooth scroll passes, so that it is drawn once and not with each animation
 * frame.
 */
function frameAlong(
  { left, top, right, bottom }: Frame,
  distance: { readonly left: number; readonly top: number },
): Frame {
  return {
    left: Math.max(0, left + Math.min(0, distance.left)),
    top: Math.max(0, top + Math.min(0, distance.top)),
    right: right + Math.max(0, distance.left),
    bottom: bottom + Math.max(0, distance.top),
  }
}

/** Returns the shortest distance to scroll until the range from `from` to `to` is in view. */
function shortestScroll(from: number, to: number, seenFrom: number, seenTo: number): number {
  if (from < seenFrom || to - from > seenTo - seenFrom) return from - seenFrom
  return Math.max(0, to - seenTo)
}
