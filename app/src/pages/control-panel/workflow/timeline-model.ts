import { nextLaneNumber, trackLabel, workflowNormalizeTracks, workflowTrackNumber } from './tracks.ts'
import type { WorkflowAudioClip, WorkflowScript, WorkflowStep, WorkflowTrack } from './workflow-records.ts'

/** What already lies on the timeline and is about to move must not stand in its own way. */
export interface MovingClip {
  readonly stepId?: string
  readonly audioId?: string
}

type Script = WorkflowScript | null | undefined

// Where clips lie, and whether there is room for more. All times are milliseconds.

/** The workflow's own list, to be added to. */
export function getAudios(script: Script): WorkflowAudioClip[] {
  if (Array.isArray(script?.audios)) return script.audios
  return script?.audio ? [script.audio] : []
}

/** The workflow's own list. */
export function ensureTracks(script: Script): WorkflowTrack[] {
  if (!script) return []
  if (!script.tracks?.length) script.tracks = workflowNormalizeTracks(script, [])
  return script.tracks
}

/** From top to bottom. */
export function timelineLanes(script: Script): WorkflowTrack[] {
  return workflowNormalizeTracks(script ?? {})
}

export function rangesOverlap(startA: number, lengthA: number, startB: number, lengthB: number): boolean {
  return startA < startB + Math.max(1, lengthB || 0) && startB < startA + Math.max(1, lengthA || 0)
}

export function laneHasCollision(
  script: Script,
  laneId: string,
  startMs: number,
  durationMs: number,
  { stepId, audioId }: MovingClip = {},
): boolean {
  const isTaken = (clip: { readonly laneId?: string; readonly startMs?: number }, length: number) =>
    (clip.laneId || 'track_1') === laneId && rangesOverlap(Math.max(0, startMs), durationMs, clip.startMs || 0, length)
  return (
    (script?.steps ?? []).some(step => step.id !== stepId && isTaken(step, stepLength(step))) ||
    getAudios(script).some(clip => clip.id !== audioId && isTaken(clip, drawnAudioLength(clip)))
  )
}

/** The preferred lane, else the first with room, else a new one. */
export function resolveLaneForClip(
  script: Script,
  preferredLaneId: string | null,
  startMs: number,
  durationMs: number,
  moving: MovingClip = {},
): string {
  const tracks = ensureTracks(script)
  const ids = [preferredLaneId || tracks[0]?.id || 'track_1', ...tracks.map(({ id }) => id)]
  const free = ids.find(id => !laneHasCollision(script, id, startMs, durationMs, moving))
  if (free) return free
  const highest = Math.max(0, ...tracks.map(({ id }) => workflowTrackNumber(id)))
  const track = { id: `track_${highest + 1}`, label: trackLabel(nextLaneNumber(tracks)) }
  tracks.push(track)
  return track.id
}

/** What is drawn: at least a minute, and room behind the last clip. */
export function timelineDurationMs(script: Script): number {
  return Math.max(60_000, stepsEnd(script) + 30_000, audiosEnd(script) + 30_000)
}

export function timelineEndMs(script: Script): number {
  return Math.max(stepsEnd(script), audiosEnd(script))
}

/** Behind the end there is nothing left to play, so a run begins anew. */
export function beginOfRun(script: WorkflowScript): number {
  return script.playheadMs < timelineEndMs(script) ? script.playheadMs : 0
}

export function formatMs(milliseconds: number): string {
  const time = Math.max(0, Math.round(milliseconds || 0))
  const minutes = Math.floor(time / 60_000)
  const seconds = Math.floor((time % 60_000) / 1000)
  const hundredths = String(Math.floor((time % 1000) / 10)).padStart(2, '0')
  return minutes > 0 ? `${minutes}:${String(seconds).padStart(2, '0')}.${hundredths}` : `${seconds}.${hundredths}s`
}

export function stepLength({ durationMs }: Pick<WorkflowStep, 'durationMs'>): number {
  return durationMs || 300
}

/** 0 while the file has not been read. */
function audioLength({ trimEndMs, durationMs }: Pick<WorkflowAudioClip, 'trimEndMs' | 'durationMs'>): number {
  return trimEndMs || durationMs || 0
}

/** A clip whose length is not known yet takes half a minute on its lane. */
export function drawnAudioLength(clip: Pick<WorkflowAudioClip, 'trimEndMs' | 'durationMs'>): number {
  return audioLength(clip) || 30_000
}

function stepsEnd(script: Script): number {
  return (script?.steps ?? []).reduce((end, step) => Math.max(end, (step.startMs || 0) + stepLength(step)), 0)
}

function audiosEnd(script: Script): number {
  return getAudios(script).reduce((end, clip) => Math.max(end, (clip.startMs || 0) + audioLength(clip)), 0)
}
