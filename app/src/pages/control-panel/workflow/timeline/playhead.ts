import { previewAtPlayhead } from '../audio/audio-service.ts'
import type { WorkflowHost } from '../host.ts'
import { formatMs, timelineDurationMs } from '../timeline-model.ts'
import { lengthOr } from '../values.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import { labelWidth, pixelsOf, type Span, spanOfClip } from './geometry.ts'
import { partOfStep, stepMs, stepTowards } from './scroll-steps.ts'

/** What the playhead stands on. */
export interface PlayheadPlace {
  /** Null while no timeline is on the page. */
  readonly box: HTMLElement | null
  /** The pointer holds something, so the view must stay. */
  readonly isHeld: boolean
}

interface StepClip extends Span {
  readonly element: HTMLElement
  /** Its step comes when its time comes. */
  readonly runs: boolean
}

/** Nobody reads a time that changes more often. */
const readableMs = 100

/** In pixels. Browsers lay out nothing longer. */
const wayOfPlayhead = 33_000_000

/**
 * Its moments are places. The browser shows another moment at next to no cost, but for another `translate` it would arrange
 * anew all that lies below.
 */
function wayOf(element: HTMLElement): Animation {
  const places = { translate: ['0px', `${wayOfPlayhead}px`] }
  const way = element.animate(places, { duration: wayOfPlayhead, fill: 'forwards' })
  way.pause()
  return way
}

/** The playhead on the page. While a workflow plays it moves by itself, and the view goes after it. */
export class Playhead {
  readonly #host: WorkflowHost
  readonly #place: PlayheadPlace
  #isMoving = false
  /** What the page shows of it, and the clips of steps that it can stand on. */
  #element: HTMLElement | null = null
  #way: Animation | null = null
  #clips: readonly StepClip[] = []
  /** Beyond its end nothing is drawn. */
  #endMs = 0

  constructor(host: WorkflowHost, place: PlayheadPlace) {
    this.#host = host
    this.#place = place
  }

  /** The workflow on the page is the one that plays. */
  get isPlaying(): boolean {
    const { _run: run, _workflowRunning } = this.#host
    return _workflowRunning && run?.script.id === this.#host._currentScript()?.id
  }

  get timeMs(): number {
    const { _run: run } = this.#host
    return lengthOr(this.isPlaying ? run?.playheadMs : this.#host._currentScript()?.playheadMs)
  }

  /** After each drawing. */
  show(): void {
    const { box } = this.#place
    const script = this.#host._currentScript()
    const element = box?.querySelector<HTMLElement>('.cp-wf-playhead') ?? null
    if (element !== this.#element) {
      this.forget()
      this.#way = element && wayOf(element)
    }
    this.#element = element
    this.#clips = box ? this.#clipsOnPage(box, script) : []
    this.#endMs = timelineDurationMs(script)
    this.#move()
    if (this.isPlaying && !this.#isMoving) this.#goOn(performance.now())
  }

  /** The page shows it no more. */
  forget(): void {
    // One that only pauses would hold the page that it was on
    this.#way?.cancel()
    this.#element = null
    this.#way = null
    this.#clips = []
  }

  /** Nothing else on the page changes while a workflow plays, except where a step begins or ends. */
  #move(): void {
    const [element, way] = [this.#element, this.#way]
    if (!element || !way) return
    const timeMs = Math.min(this.timeMs, this.#endMs)
    const x = labelWidth + pixelsOf(timeMs, this.#host._timelineScale())
    if (way.currentTime !== x) way.currentTime = x
    this.#tell(element, this.isPlaying ? timeMs - (timeMs % readableMs) : timeMs)
    this.#light(timeMs)
  }

  #tell(element: HTMLElement, timeMs: number): void {
    const text = formatMs(timeMs)
    if (element.ariaValueText === text) return
    element.ariaValueNow = String(Math.round(timeMs))
    element.ariaValueText = text
    // Another text in the same node: a new one would have the browser look for more that changes with it
    const label = element.querySelector('.cp-wf-playhead-time')?.firstChild
    if (label) label.nodeValue = text
  }

  /** As long as the playhead is on the clip as it is drawn, however soon VTube Studio has taken the step. */
  #light(timeMs: number): void {
    const { isPlaying } = this
    const x = pixelsOf(timeMs, this.#host._timelineScale())
    for (const { element, runs, left, width } of this.#clips) {
      element.classList.toggle('is-running', isPlaying && runs && left <= x && x < left + width)
    }
  }

  #clipsOnPage(box: HTMLElement, script: WorkflowScript | null): readonly StepClip[] {
    const scale = this.#host._timelineScale()
    const steps = new Map(script?.steps.map(step => [step.id, step]))
    return [...box.querySelectorAll<HTMLElement>('[data-clip-kind="step"]')].flatMap(element => {
      const step = steps.get(element.dataset.stepId ?? '')
      if (!step) return []
      const runs = step.enabled && !this.#host._resolveStepDisplay(step).missing
      return { element, runs, ...spanOfClip({ kind: 'step', data: step }, scale) }
    })
  }

  /** By the user's hand. Stored when it is let go. */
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
    // The Run button tells from where it plays
    this.#host._syncStepState()
  }

  /** Thirty times a second: each time costs what a game and a live scene beside it could use. */
  #goOn(last: number): void {
    this.#isMoving = true
    setTimeout(() => {
      this.#isMoving = false
      if (!this.#element?.isConnected) return
      if (!this.isPlaying) {
        this.#move()
        return this.#rest()
      }
      const now = performance.now()
      this.follow(now - last)
      this.#move()
      this.#goOn(now)
    }, stepMs)
  }

  /** After the end of a show it stands at the beginning again, which may be far away. */
  #rest(): void {
    const { box, isHeld } = this.#place
    if (this.timeMs === 0 && !isHeld) box?.scrollTo({ left: 0, behavior: 'smooth' })
  }

  /** How far the view has to be scrolled to show it. */
  viewWithIt({ scrollLeft, clientWidth }: HTMLElement): number {
    const isSeen = this.#x >= scrollLeft + labelWidth && this.#x < scrollLeft + clientWidth
    return isSeen ? scrollLeft : Math.max(0, this.#x - 120)
  }

  /** From the left edge of what can be scrolled. */
  get #x(): number {
    return labelWidth + pixelsOf(this.timeMs, this.#host._timelineScale())
  }

  /** Brings the playhead back into view, as far as the elapsed time allows. */
  follow(elapsedMs: number): void {
    const { box, isHeld } = this.#place
    if (!box || isHeld) return
    const { scrollLeft, clientWidth: width } = box
    const x = this.#x
    const step = partOfStep(stepTowards({ x, scrollLeft, width }), elapsedMs)
    if (step !== 0) box.scrollLeft += step
  }
}
