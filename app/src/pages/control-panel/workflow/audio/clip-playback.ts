import type { WorkflowAudioClip } from '../records.ts'
import { StopSign } from '../run/stop-sign.ts'
import type { ClipSounds } from './clip-sounds.ts'
import { spanOf } from './clip-span.ts'
import { ClipVoice } from './clip-voice.ts'

/** The music of one run: each clip at its time, from where the playhead stands. */
export class ClipPlayback {
  readonly #sounds: ClipSounds
  #sign = new StopSign()

  constructor(sounds: ClipSounds) {
    this.#sounds = sounds
  }

  /** Opens the files and finds their places, so that the music can begin with the show. */
  prepare(clips: readonly WorkflowAudioClip[], playheadMs: number): void {
    for (const voice of this.#voicesOf(clips, playheadMs)) void voice.enter(() => playheadMs)
  }

  start(clips: readonly WorkflowAudioClip[], playheadMs: number): void {
    this.stop()
    this.#sign = new StopSign()
    const begin = performance.now() - playheadMs
    for (const voice of this.#voicesOf(clips, playheadMs)) void voice.play(begin)
  }

  stop(): void {
    this.#sign.raise()
  }

  #voicesOf(clips: readonly WorkflowAudioClip[], playheadMs: number): readonly ClipVoice[] {
    return clips.flatMap(clip => {
      const span = spanOf(clip)
      const element = span.endMs > playheadMs ? this.#sounds.of(clip) : null
      return element ? new ClipVoice(element, span, this.#sign) : []
    })
  }
}
