import { waitUntil } from '../../../../../../shared/async/exact-wait.ts'
import type { ClipSpan } from './clip-span.ts'
import { placeAt, waitForCanPlay, waitForMetadata } from './media-waits.ts'

/** Milliseconds that a clip may be away from its place when it begins, and later. Less is not heard, but a jump is. */
const beginTolerance = 50
const tolerance = 300

const lookEvery = 1000

/** One clip as one run plays it. Its element may serve the next run as soon as the signal has come. */
export class ClipVoice {
  readonly #element: HTMLAudioElement
  readonly #span: ClipSpan
  readonly #signal: AbortSignal

  constructor(element: HTMLAudioElement, span: ClipSpan, signal: AbortSignal) {
    this.#element = element
    this.#span = span
    this.#signal = signal
  }

  /** Sounds from its start to its end. `begin` is the moment at which the timeline stood at 0. */
  async play(begin: number): Promise<void> {
    const timeline = () => performance.now() - begin
    const isBeside = () => Math.abs(this.#lagAt(timeline())) > beginTolerance
    // A slow file enters where the show is by then
    for (let tries = 0; tries < 2 && isBeside(); tries += 1) await this.enter(timeline)
    await waitUntil(begin + this.#span.startMs, this.#signal)
    if (this.#signal.aborted) return
    this.#signal.addEventListener('abort', () => this.#element.pause())
    await this.#keepUp(begin)
    if (!this.#signal.aborted) this.#element.pause()
  }

  /** Goes to where it sounds at that time of the timeline, or to its start while that is still to come. */
  async enter(timeline: () => number): Promise<void> {
    await waitForMetadata(this.#element)
    if (this.#signal.aborted) return
    placeAt(this.#element, this.#placeAt(timeline()) / 1000)
    await waitForCanPlay(this.#element)
  }

  /** Whatever stops the music or holds it up, it comes back to its place. */
  async #keepUp(begin: number): Promise<void> {
    const element = this.#element
    const end = begin + this.#span.endMs
    element.playbackRate = 1
    /** What a jump has left, because the file takes long to enter. Another one would change nothing. */
    let left = 0
    let hasJumped = false
    while (!this.#signal.aborted && !element.ended && !element.error && performance.now() < end) {
      if (element.paused) await element.play().catch(() => {})
      await waitUntil(Math.min(performance.now() + lookEvery, end), this.#signal)
      if (this.#signal.aborted) return
      const lag = this.#lagAt(performance.now() - begin)
      left = hasJumped ? Math.abs(lag) : Math.min(left, Math.abs(lag))
      hasJumped = Math.abs(lag) > left + tolerance
      if (hasJumped) placeAt(element, this.#placeAt(performance.now() - begin) / 1000)
      else setPace(element, lag)
    }
  }

  #lagAt(timelineMs: number): number {
    return this.#placeAt(timelineMs) - 1000 * this.#element.currentTime
  }

  #placeAt(timelineMs: number): number {
    return Math.max(this.#span.startMs, timelineMs) + this.#span.offsetMs
  }
}

/**
 * Players begin late, the more so on a busy machine. A little faster nobody hears it, and to catch up with more the music
 * keeps its pitch.
 */
function setPace(element: HTMLAudioElement, lagMs: number): void {
  const lag = Math.abs(lagMs)
  element.preservesPitch = lag > 100
  element.playbackRate = 1 + Math.sign(lagMs) * (lag > 100 ? 0.06 : lag > 10 ? 0.01 : 0)
}
