import { getAudios } from '../timeline-model.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import { ClipPlayer } from './clip-player.ts'
import type { ClipSounds } from './clip-sounds.ts'
import { spanOf } from './clip-span.ts'

/** Plays the music of one run, each clip at its time. */
export class ClipPlayback {
  readonly #sounds: ClipSounds
  readonly #script: WorkflowScript
  #abort = new AbortController()

  constructor(sounds: ClipSounds, script: WorkflowScript) {
    this.#sounds = sounds
    this.#script = script
  }

  /** Loads the files and seeks to the playhead, so that the music can start together with the steps. */
  prepare(playheadMs: number): void {
    for (const player of this.#playersFrom(playheadMs)) void player.seek(() => playheadMs)
  }

  start(playheadMs: number): void {
    this.stop()
    this.#abort = new AbortController()
    const timelineStart = performance.now() - playheadMs
    for (const player of this.#playersFrom(playheadMs)) void player.play(timelineStart)
  }

  stop(): void {
    this.#abort.abort()
  }

  #playersFrom(playheadMs: number): readonly ClipPlayer[] {
    return getAudios(this.#script).flatMap(clip => {
      const span = spanOf(clip)
      const element = span.endMs > playheadMs ? this.#sounds.of(clip) : null
      return element ? new ClipPlayer(element, span, this.#abort.signal) : []
    })
  }
}
