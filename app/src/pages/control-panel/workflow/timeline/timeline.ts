import { render } from 'lit-html'
import { clamp } from '../../../../../../shared/numbers.ts'
import type { Clip } from '../clips/clip.ts'
import type { WorkflowHost } from '../host.ts'
import { timelineLanes } from '../timeline-model.ts'
import { type Frame, labelWidth, laneHeightOf, type Point, rulerHeight, spanOfClip, zoomedScale } from './geometry.ts'
import { type InHand, timelinePicture } from './picture.ts'
import { Playhead } from './playhead.ts'
import { timelineView } from './timeline-view.ts'

/** Pixels beyond the view that are drawn, so that scrolling seldom has to. */
const margin = { x: 300, y: 90 }
const noMargin = { x: 0, y: 0 }

interface LongClip {
  readonly element: HTMLElement
  readonly left: number
  readonly right: number
}

/** The timeline on the page. It is drawn as far as it is in view, with what the pointer holds at the moment. */
export class WorkflowTimelineView {
  readonly host: WorkflowHost
  readonly playhead: Playhead
  readonly #findBox: () => HTMLElement | null
  #inHand: InHand | null = null
  #drawn: Frame | null = null
  #longClips: readonly LongClip[] = []
  #isOpening = false

  constructor(host: WorkflowHost, findBox: () => HTMLElement | null) {
    this.host = host
    this.#findBox = findBox
    this.playhead = new Playhead(host, this)
  }

  /** Null while the page shows no timeline. */
  get box(): HTMLElement | null {
    return this.host._viewMode === 'timeline' ? this.#findBox() : null
  }

  get inHand(): InHand | null {
    return this.#inHand
  }

  get isHeld(): boolean {
    return this.#inHand !== null
  }

  hold(inHand: InHand | null): void {
    this.#inHand = inHand
    this.draw()
  }

  /** The next drawing brings the playhead into view: a workflow that has just been opened would look empty beyond its end. */
  openAtPlayhead(): void {
    this.#isOpening = true
  }

  draw(): void {
    const { box } = this
    if (box) this.#drawAt(box, this.#isOpening ? this.playhead.viewWithIt(box) : box.scrollLeft)
    else this.#forget()
  }

  /** Where the view is about to be. Drawn where it still is, all would be drawn once more. */
  #drawAt(box: HTMLElement, scrollLeft: number): void {
    this.#isOpening = false
    const isElsewhere = box.scrollLeft !== scrollLeft
    this.#draw(box, frameAround(box, margin, scrollLeft), scrollLeft)
    if (isElsewhere) box.scrollLeft = scrollLeft
  }

  /** Whoever holds an element that has gone keeps all that stood around it in memory. */
  #forget(): void {
    this.#longClips = []
    this.playhead.forget()
  }

  /** As far as the frame goes. */
  #draw(box: HTMLElement, frame: Frame, scrollLeft: number): void {
    const { host } = this
    this.#drawn = frame
    const picture = timelinePicture(host._currentScript(), host._timelineScale(), frame, this.#inHand)
    render(timelineView(host, picture, this.#inHand), box)
    this.#longClips = longClipsIn(box)
    this.#holdTexts(scrollLeft)
    this.playhead.show()
  }

  /** The view has moved, or has another size. */
  lookAgain(): void {
    const { box } = this
    const drawn = this.#drawn
    if (!box || !drawn) return
    const seen = frameAround(box, noMargin)
    const isDrawn =
      seen.left >= drawn.left && seen.right <= drawn.right && seen.top >= drawn.top && seen.bottom <= drawn.bottom
    if (isDrawn) this.#holdTexts(box.scrollLeft)
    else this.draw()
  }

  /** What a clip says stays in view when its beginning has left it. No other clip pays for that: it takes layers of its own. */
  #holdTexts(from: number): void {
    for (const { element, left, right } of this.#longClips) {
      element.classList.toggle('is-cut', left < from && from < right)
    }
  }

  /** What is under the pointer stays there. */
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

  // Places

  /** From the left and upper edge of the lanes. */
  pointOf({ clientX, clientY }: { readonly clientX: number; readonly clientY: number }): Point {
    const { box } = this
    if (!box) return { x: 0, y: 0 }
    const { left, top } = box.getBoundingClientRect()
    return { x: clientX - left + box.scrollLeft - labelWidth, y: clientY - top + box.scrollTop - rulerHeight }
  }

  timeAt({ x }: Point): number {
    return Math.max(0, Math.round(x / this.host._timelineScale()))
  }

  /** The nearest, where there is none. */
  laneAt({ y }: Point): string {
    const lanes = timelineLanes(this.host._currentScript())
    const index = Math.floor(y / laneHeightOf(this.host._timelineScale()))
    return lanes[clamp(index, 0, lanes.length - 1)]?.id ?? 'track_1'
  }

  /** Scrolls as little as the clip needs to be seen. While it plays, the playhead leads the view along the time. */
  reveal(clip: Clip): void {
    const { box, host } = this
    if (!box || this.isHeld) return
    const scale = host._timelineScale()
    const laneHeight = laneHeightOf(scale)
    const lanes = timelineLanes(host._currentScript())
    const top = lanes.findIndex(({ id }) => id === clip.data.laneId) * laneHeight
    const { left, width } = spanOfClip(clip, scale)
    const seen = frameAround(box, noMargin)
    const way = {
      left: this.playhead.isPlaying ? 0 : shortestWay(left, left + width, seen.left, seen.right),
      top: shortestWay(top, top + laneHeight, seen.top, seen.bottom),
    }
    if (way.left === 0 && way.top === 0) return
    this.#draw(box, frameAlong(frameAround(box), way), box.scrollLeft)
    box.scrollBy({ ...way, behavior: 'smooth' })
  }
}

/** The text of a short one has no room to stay. */
function longClipsIn(box: HTMLElement): readonly LongClip[] {
  return Array.from(box.querySelectorAll<HTMLElement>('.cp-wf-timeline-clip:not(.is-compact)'), element => {
    const left = Number.parseFloat(element.style.left)
    return { element, left, right: left + Number.parseFloat(element.style.width) }
  })
}

/** What the box shows of the lanes. */
function frameAround(box: HTMLElement, beyond: Point = margin, left = box.scrollLeft): Frame {
  const { scrollTop: top, clientWidth, clientHeight } = box
  return {
    left: Math.max(0, left - beyond.x),
    top: Math.max(0, top - beyond.y),
    right: left + clientWidth - labelWidth + beyond.x,
    bottom: top + clientHeight - rulerHeight + beyond.y,
  }
}

/** All that passes by on a way. Otherwise it would be drawn anew for each picture of it. */
function frameAlong({ left, top, right, bottom }: Frame, way: { readonly left: number; readonly top: number }): Frame {
  return {
    left: Math.max(0, left + Math.min(0, way.left)),
    top: Math.max(0, top + Math.min(0, way.top)),
    right: right + Math.max(0, way.left),
    bottom: bottom + Math.max(0, way.top),
  }
}

/** From a view to the beginning or end of what is out of it. */
function shortestWay(from: number, to: number, seenFrom: number, seenTo: number): number {
  if (from < seenFrom || to - from > seenTo - seenFrom) return from - seenFrom
  return Math.max(0, to - seenTo)
}
