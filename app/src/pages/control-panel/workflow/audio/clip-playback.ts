import { getAudios } from '../timeline-model.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import type { ClipSounds } from './clip-sounds.ts'
import { spanOf } from './clip-span.ts'
import { ClipVoice } from './clip-voice.ts'

/** The music of one show: each clip at its time, from where the playhead stands. */
export class ClipPlayback {
  readonly #sounds: ClipSounds
  readonly #script: WorkflowScript
  #run = new AbortController()

  constructor(sounds: ClipSounds, script: WorkflowScript) {
    this.#sounds = sounds
    this.#script = script
  }

  /** Opens the files and finds their places, so that the music can begin with the show. */
  prepare(playheadMs: number): void {
    for (const voice of this.#voicesFrom(playheadMs)) void voice.enter(() => playheadMs)
  }

  start(playheadMs: number): void {
    this.stop()
    this.#run = new AbortController()
    const begin = performance.now() - playheadMs
    for (const voice of this.#voicesFrom(playheadMs)) void voice.play(begin)
  }

  stop(): void {
    this.#run.abort()
  }

  #voicesFrom(playheadMs: number): readonly ClipVoice[] {
    return getAudios(this.#script).flatMap(clip => {
      const span = spanOf(clip)
      const element = span.endMs > playheadMs ? this.#sounds.of(clip) : null
      return element ? new ClipVoice(element, span, this.#run.signal) : []
    })
  }
}
