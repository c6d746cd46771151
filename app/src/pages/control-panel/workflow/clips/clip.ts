import { drawnAudioLength, getAudios, stepLength } from '../timeline-model.ts'
import type { WorkflowAudioClip, WorkflowScript, WorkflowStep } from '../workflow-records.ts'

/** A step or a piece of music on the timeline. Both are moved, copied and deleted alike. */
export type Clip =
  { readonly kind: 'step'; readonly data: WorkflowStep } | { readonly kind: 'audio'; readonly data: WorkflowAudioClip }

/** Returns all clips of the workflow, steps first. */
export function clipsOf(script: WorkflowScript | null): readonly Clip[] {
  const steps = (script?.steps ?? []).map(data => ({ kind: 'step' as const, data }))
  return [...steps, ...getAudios(script).map(data => ({ kind: 'audio' as const, data }))]
}

export function stepsIn(clips: readonly Clip[]): WorkflowStep[] {
  return clips.flatMap(clip => (clip.kind === 'step' ? clip.data : []))
}

export function audiosIn(clips: readonly Clip[]): WorkflowAudioClip[] {
  return clips.flatMap(clip => (clip.kind === 'audio' ? clip.data : []))
}

/** Returns the key of a clip in selections. Empty without an id. */
export function clipKey(kind: Clip['kind'], id: string | null | undefined): string {
  return id ? `${kind}:${id}` : ''
}

export function keyOf({ kind, data }: Clip): string {
  return clipKey(kind, data.id)
}

/** Returns the clip's length in milliseconds. Music of unknown length counts as half a minute. */
export function lengthOf(clip: Clip): number {
  return clip.kind === 'step' ? stepLength(clip.data) : drawnAudioLength(clip.data)
}
