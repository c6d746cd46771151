import { previewAtPlayhead } from '../audio/audio-service.ts'
import type { WorkflowHost } from '../host.ts'
import { formatMs, timelineDurationMs } from '../timeline-model.ts'
import { lengthOr } from '../values.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import { labelWidth, pixelsOf, type Span, spanOnPage } from './geometry.ts'
import { partOfStep, stepAlong, stepMs, stepTowards } from './scroll-steps.ts'

/** The timeline that the playhead belongs to. */
export interface PlayheadTimeline {
  /** The scrolling element. Null while the page shows no timeline. */
  readonly box: HTMLElement | null
  /** True while the user drags something. The view must not scroll then. */
  readonly isDragging: boolean
}

interface StepClip extends Span {
  readonly element: HTMLElement
  /** True when a run reaches this step: it is enabled, its target exists, and VTube Studio answers. */
  readonly runs: boolean
}

/** Interval at which the displayed time changes. A time that changes more often can't be read. */
const timeTextIntervalMs = 100

/** Length of the playhead's path in pixels: the longest that browsers lay out. */
const pathLength = 33_000_000

/**
 * Returns a paused animation that moves the playhead by one pixel per millisecond. Setting its `currentTime` costs the
 * browser almost nothing, while a new `translate` would lay out everything below the playhead again.
 */
function pathAnimation(element: HTMLElement): Animation {
  const keyframes = { translate: ['0px', `${pathLength}px`] }
  const animation = element.animate(keyframes, { duration: pathLength, fill: 'forwards' })
  animation.pause()
  return animation
}

/** Moves the playhead on the page while a workflow plays, and scrolls the timeline along with it. */
export class Playhead {
  readonly #host: WorkflowHost
  readonly #timeline: PlayheadTimeline
  #isMoving = false
  /** The playhead's element and its animation, and the clips of steps on the page. */
  #element: HTMLElement | null = null
  #animation: Animation | null = null
  #clips: readonly StepClip[] = []
  /** Length of the timeline as it is drawn. The playhead stops there. */
  #endMs = 0
  /** Pixels that the view still has to scroll vertically, to the lane of a running step. */
  #distanceToLane = 0

  constructor(host: WorkflowHost, timeline: PlayheadTimeline) {
    this.#host = host
    this.#timeline = timeline
  }

  /** True when the workflow on the page is the one that plays. */
  get isPlaying(): boolean {
    const { _run: run, _workflowRunning } = this.#host
    return _workflowRunning && run?.script.id === this.#host._currentScript()?.id
  }

  get timeMs(): number {
    const { _run: run } = this.#host
    return lengthOr(this.isPlaying ? run?.playheadMs : this.#host._currentScript()?.playheadMs)
  }

  /** Updates the playhead after each drawing of the timeline. */
  show(): void {
    const { box } = this.#timeline
    const script = this.#host._currentScript()
    const element = box?.querySelector<HTMLElement>('.cp-wf-playhead') ?? null
    if (element !== this.#element) {
      this.release()
      this.#animation = element && pathAnimation(element)
    }
    this.#element = element
    this.#clips = box ? this.#clipsOnPage(box, script) : []
    this.#endMs = timelineDurationMs(script)
    this.#move()
    if (this.isPlaying && !this.#isMoving) this.#scheduleMove(performance.now())
  }

  /** Releases the elements after the timeline was removed from the page. */
  release(): void {
    // A paused animation would keep the removed page in memory
    this.#animation?.cancel()
    this.#element = null
    this.#animation = null
    this.#clips = []
  }

  /** Moves the playhead to its current time, and marks the steps under it. */
  #move(): void {
    const [element, animation] = [this.#element, this.#animation]
    if (!element || !animation) return
    const timeMs = Math.min(this.timeMs, this.#endMs)
    const x = labelWidth + pixelsOf(timeMs, this.#host._timelineScale())
    if (animation.currentTime !== x) animation.currentTime = x
    this.#showTime(element, this.isPlaying ? timeMs - (timeMs % timeTextIntervalMs) : timeMs)
    this.#markRunningClips(timeMs)
  }

  #showTime(element: HTMLElement, timeMs: number): void {
    const text = formatMs(timeMs)
    if (element.ariaValueText === text) return
    element.ariaValueNow = String(Math.round(timeMs))
    element.ariaValueText = text
    // Changes the text of the existing node: a new node would make the browser recalculate more styles
    const label = element.querySelector('.cp-wf-playhead-time')?.firstChild
    if (label) label.nodeValue = text
  }

  /** Marks the clips under the playhead as running, even when VTube Studio has finished their steps already. */
  #markRunningClips(timeMs: number): void {
    const { isPlaying } = this
    const x = pixelsOf(timeMs, this.#host._timelineScale())
    for (const { element, runs, left, width } of this.#clips) {
      element.classList.toggle('is-running', isPlaying && runs && left <= x && x < left + width)
    }
  }

  #clipsOnPage(box: HTMLElement, script: WorkflowScript | null): readonly StepClip[] {
    const steps = new Map(script?.steps.map(step => [step.id, step]))
    return [...box.querySelectorAll<HTMLElement>('[data-clip-kind="step"]')].flatMap(element => {
      const step = steps.get(element.dataset.stepId ?? '')
      if (!step) return []
      const runs = step.enabled && !this.#host.cp.isVtsLost && !this.#host._resolveStepDisplay(step).missing
      return { element, runs, ...spanOnPage(element) }
    })
  }

  /** Moves the playhead to where the user drags it. `save` stores its time when the drag ends. */
  moveTo(timeMs: number): void {
    const script = this.#host._currentScript()
    if (!script) return
    script.playheadMs = Math.max(0, Math.round(timeMs))
    this.show()
    this.follow(stepMs)
    previewAtPlayhead(this.#host, script, script.playheadMs)
  }

  save(): void {
    const script = this.#host._currentScript()
    if (!script) return
    this.#host.store.updateScript(script.id, { playheadMs: script.playheadMs })
    // The title of the Run button says where the next run starts
    this.#host._syncStepState()
  }

  /**
   * Moves the playhead thirty times a second. More would take computing power from VTube Studio and the user's game.
   */
  #scheduleMove(last: number): void {
    this.#isMoving = true
    setTimeout(() => {
      this.#isMoving = false
      if (!this.#element?.isConnected) return
      if (!this.isPlaying) {
        this.#move()
        return this.#scrollToStart()
      }
      const now = performance.now()
      this.follow(now - last)
      this.#move()
      this.#scheduleMove(now)
    }, stepMs)
  }

  /** Scrolls back to the start of the timeline when the workflow has played to its end. */
  #scrollToStart(): void {
    const { box, isDragging } = this.#timeline
    if (this.timeMs === 0 && !isDragging) box?.scrollTo({ left: 0, behavior: 'smooth' })
  }

  /** Returns the scroll position at which the playhead is in view. */
  scrollLeftToShow({ scrollLeft, clientWidth }: HTMLElement): number {
    const isSeen = this.#x >= scrollLeft + labelWidth && this.#x < scrollLeft + clientWidth
    return isSeen ? scrollLeft : Math.max(0, this.#x - 120)
  }

  /** Pixels from the left edge of the scrolled content to the playhead. */
  get #x(): number {
    return labelWidth + pixelsOf(this.timeMs, this.#host._timelineScale())
  }

  /**
   * Makes the view scroll vertically while the workflow plays. The browser's own smooth scrolling would end with the
   * next step towards the playhead.
   */
  scrollToLane(distance: number): void {
    this.#distanceToLane = distance
  }

  /** Scrolls towards the playhead and the lane of a running step, as far as the elapsed time allows. */
  follow(elapsedMs: number): void {
    const { box, isDragging } = this.#timeline
    if (!box || isDragging) return
    const { scrollLeft, clientWidth: width, clientHeight } = box
    const left = partOfStep(stepTowards({ x: this.#x, scrollLeft, width }), elapsedMs)
    const top = stepAlong(this.#distanceToLane, clientHeight)
    this.#distanceToLane -= top
    if (left !== 0 || top !== 0) box.scrollBy(left, top)
  }
}
