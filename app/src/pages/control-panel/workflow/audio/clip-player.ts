import { waitUntil } from '../../../../../../shared/async/exact-wait.ts'
import type { ClipSpan } from './clip-span.ts'
import { placeAt, waitForCanPlay, waitForMetadata } from './media-waits.ts'

/**
 * Milliseconds by which a clip may be early or late when it starts, and later on. Less can't be heard, but a jump can.
 */
const startToleranceMs = 50
const toleranceMs = 300

const checkIntervalMs = 1000

/** Plays one music clip in one run. Once the signal is aborted, the next run may be using the same audio element. */
export class ClipPlayer {
  readonly #element: HTMLAudioElement
  readonly #span: ClipSpan
  readonly #signal: AbortSignal

  constructor(element: HTMLAudioElement, span: ClipSpan, signal: AbortSignal) {
    this.#element = element
    this.#span = span
    this.#signal = signal
  }

  /** Plays the clip from its start to its end. `timelineStart`: the moment at which the timeline was at 0. */
  async play(timelineStart: number): Promise<void> {
    const timeline = () => performance.now() - timelineStart
    const isOutOfTime = () => Math.abs(this.#lagAt(timeline())) > startToleranceMs
    // If loading took long, seek again to where the workflow is by now
    for (let tries = 0; tries < 2 && isOutOfTime(); tries += 1) await this.seek(timeline)
    await waitUntil(timelineStart + this.#span.startMs, this.#signal)
    if (this.#signal.aborted) return
    this.#signal.addEventListener('abort', () => this.#element.pause())
    await this.#stayInTime(timelineStart)
    if (!this.#signal.aborted) this.#element.pause()
  }

  /**
   * Seeks to the position in the file that belongs to the time on the timeline, or to the start of a clip that begins
   * later.
   */
  async seek(timeline: () => number): Promise<void> {
    await waitForMetadata(this.#element)
    if (this.#signal.aborted) return
    placeAt(this.#element, this.#filePositionAt(timeline()) / 1000)
    await waitForCanPlay(this.#element)
  }

  /** Keeps the music in time until the clip ends: plays on when something has paused it, and makes up for delays. */
  async #stayInTime(timelineStart: number): Promise<void> {
    const element = this.#element
    const end = timelineStart + this.#span.endMs
    element.playbackRate = 1
    /**
     * Milliseconds of delay that a jump couldn't remove, because seeking in this file is slow. Another jump wouldn't
     * help.
     */
    let remainingLag = 0
    let hasJumped = false
    while (!this.#signal.aborted && !element.ended && !element.error && performance.now() < end) {
      if (element.paused) await element.play().catch(() => {})
      await waitUntil(Math.min(performance.now() + checkIntervalMs, end), this.#signal)
      if (this.#signal.aborted) return
      const lag = this.#lagAt(performance.now() - timelineStart)
      remainingLag = hasJumped ? Math.abs(lag) : Math.min(remainingLag, Math.abs(lag))
      hasJumped = Math.abs(lag) > remainingLag + toleranceMs
      if (hasJumped) placeAt(element, this.#filePositionAt(performance.now() - timelineStart) / 1000)
      else adjustSpeed(element, lag)
    }
  }

  #lagAt(timelineMs: number): number {
    return this.#filePositionAt(timelineMs) - 1000 * this.#element.currentTime
  }

  #filePositionAt(timelineMs: number): number {
    return Math.max(this.#span.startMs, timelineMs) + this.#span.offsetMs
  }
}

/**
 * Plays a little faster or slower to remove the delay, because players start late on a busy computer. A change of 1 %
 * can't be heard. For 6 % the pitch is preserved.
 */
function adjustSpeed(element: HTMLAudioElement, lagMs: number): void {
  const lag = Math.abs(lagMs)
  element.preservesPitch = lag > 100
  element.playbackRate = 1 + Math.sign(lagMs) * (lag > 100 ? 0.06 : lag > 10 ? 0.01 : 0)
}
