/** An audio element for tests, whose file is loaded after 20 ms. */
export class FakeAudio extends EventTarget {
  /** All elements that were created, in their order. */
  static made: FakeAudio[] = []
  /** Milliseconds from `play` until the music can be heard. */
  static startMs = 0

  src = ''
  preload = ''
  readyState = 0
  duration = Number.NaN
  error: object | null = null
  paused = true
  ended = false
  #position = 0
  #since = 0
  #rate = 1

  constructor() {
    super()
    FakeAudio.made.push(this)
  }

  get currentTime(): number {
    return this.#position + (this.paused ? 0 : (this.#rate * (performance.now() - this.#since)) / 1000)
  }

  set currentTime(seconds: number) {
    this.#position = seconds
    this.#since = performance.now()
  }

  get playbackRate(): number {
    return this.#rate
  }

  set playbackRate(rate: number) {
    this.currentTime = this.currentTime
    this.#rate = rate
  }

  load(): void {
    if (!this.src) return
    setTimeout(() => {
      this.readyState = 4
      this.duration = 60
      for (const event of ['loadedmetadata', 'canplay']) this.dispatchEvent(new Event(event))
    }, 20)
  }

  async play(): Promise<void> {
    this.#since = performance.now() + FakeAudio.startMs
    this.paused = false
  }

  pause(): void {
    this.#position = this.currentTime
    this.paused = true
  }

  removeAttribute(): void {
    this.src = ''
  }
}
