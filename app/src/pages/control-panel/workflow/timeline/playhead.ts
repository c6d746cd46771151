import { WorkflowAudioService } from '../audio/audio-service.ts'
import type { WorkflowHost } from '../host.ts'
import { stepLength, WorkflowTimelineModel } from '../timeline-model.ts'
import { lengthOr } from '../values.ts'
import { labelWidth, pixelsOf } from './geometry.ts'
import { partOfStep, stepMs, stepTowards } from './scroll-steps.ts'

/** What the playhead stands on. */
export interface PlayheadPlace {
  /** Null while no timeline is on the page. */
  readonly box: HTMLElement | null
  /** The pointer holds something, so the view must stay. */
  readonly isHeld: boolean
}

/** The playhead on the page. While a workflow plays it moves with each frame, and the view goes after it. */
export class Playhead {
  readonly #host: WorkflowHost
  readonly #place: PlayheadPlace
  /** When the last frame was, while it moves. */
  #movingSince: number | null = null
  /** The steps that it stands on, while it moves. */
  #lit: readonly HTMLElement[] = []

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

  show(): void {
    const element = this.#place.box?.querySelector<HTMLElement>('.cp-wf-playhead')
    if (!element) return
    this.#move(element)
    this.#light()
    if (this.isPlaying && this.#movingSince === null) this.#nextFrame(performance.now())
  }

  #move(element: HTMLElement): void {
    // Beyond its end nothing is drawn
    const timeMs = Math.min(this.timeMs, WorkflowTimelineModel.timelineDurationMs(this.#host._currentScript()))
    const text = WorkflowTimelineModel.formatMs(timeMs)
    const left = `${labelWidth + pixelsOf(timeMs, this.#host._timelineScale())}px`
    if (element.style.left === left && element.ariaValueText === text) return
    element.style.left = left
    element.ariaValueNow = String(Math.round(timeMs))
    element.ariaValueText = text
    const label = element.querySelector('.cp-wf-playhead-time')
    if (label) label.textContent = text
  }

  /** What viewers see of a step lasts as long as its clip, however soon VTube Studio has taken it. */
  #light(): void {
    const { timeMs } = this
    const steps = this.isPlaying ? (this.#host._currentScript()?.steps ?? []) : []
    const lit = steps
      .filter(step => step.startMs <= timeMs && timeMs < step.startMs + stepLength(step))
      .flatMap(({ id }) => this.#place.box?.querySelector<HTMLElement>(`[data-step-id="${CSS.escape(id)}"]`) ?? [])
    if (lit.length === this.#lit.length && lit.every((clip, index) => clip === this.#lit[index])) return
    for (const clip of this.#lit) clip.classList.remove('is-lit')
    for (const clip of lit) clip.classList.add('is-lit')
    this.#lit = lit
  }

  /** By the user's hand. Stored when it is let go. */
  moveTo(timeMs: number): void {
    const script = this.#host._currentScript()
    if (!script) return
    script.playheadMs = Math.max(0, Math.round(timeMs))
    this.show()
    this.follow(stepMs)
    WorkflowAudioService.previewAtPlayhead(this.#host, script, script.playheadMs)
  }

  save(): void {
    const script = this.#host._currentScript()
    if (script) this.#host.store.updateScript(script.id, { playheadMs: script.playheadMs })
  }

  #nextFrame(last: number): void {
    this.#movingSince = last
    requestAnimationFrame(now => {
      this.#movingSince = null
      if (!this.isPlaying) {
        this.#light()
        return this.#rest()
      }
      this.follow(now - last)
      this.show()
    })
  }

  /** After the end of a show it stands at the beginning again, which may be far away. */
  #rest(): void {
    const { box, isHeld } = this.#place
    if (this.timeMs === 0 && !isHeld) box?.scrollTo({ left: 0, behavior: 'smooth' })
  }

  /** At once. A workflow that has just been opened would look empty beyond its end. */
  reveal(): void {
    const { box } = this.#place
    if (!box) return
    const isSeen = this.#x >= box.scrollLeft + labelWidth && this.#x < box.scrollLeft + box.clientWidth
    if (!isSeen) box.scrollLeft = this.#x - 120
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
