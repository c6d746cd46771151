import type { WorkflowAudioClip } from '../workflow-records.ts'

type Timing = Pick<WorkflowAudioClip, 'startMs' | 'trimStartMs' | 'trimEndMs' | 'durationMs'>

/** When a music clip plays, in milliseconds on the timeline. */
export interface ClipSpan {
  readonly startMs: number
  /** Infinity while the length of the file is unknown. */
  readonly endMs: number
  /** What has to be added to a time on the timeline to get the position in the file. */
  readonly offsetMs: number
}

export function spanOf({ startMs, trimStartMs, trimEndMs, durationMs }: Timing): ClipSpan {
  const fileEnd = trimEndMs || durationMs || Number.POSITIVE_INFINITY
  return { startMs, endMs: startMs + fileEnd - trimStartMs, offsetMs: trimStartMs - startMs }
}
