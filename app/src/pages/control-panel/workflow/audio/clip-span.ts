import type { WorkflowAudioClip } from '../workflow-records.ts'

type Timing = Pick<WorkflowAudioClip, 'startMs' | 'trimStartMs' | 'trimEndMs' | 'durationMs'>

/** When a clip sounds, in milliseconds of the timeline. */
export interface ClipSpan {
  readonly startMs: number
  /** Endless while the length of the file is not known. */
  readonly endMs: number
  /** Added to a time of the timeline, gives the place in the file. */
  readonly offsetMs: number
}

export function spanOf({ startMs, trimStartMs, trimEndMs, durationMs }: Timing): ClipSpan {
  const fileEnd = trimEndMs || durationMs || Number.POSITIVE_INFINITY
  return { startMs, endMs: startMs + fileEnd - trimStartMs, offsetMs: trimStartMs - startMs }
}
