import { nextLaneNumber, trackLabel, workflowNormalizeTracks, workflowTrackNumber } from './tracks.ts'
import type { WorkflowAudioClip, WorkflowScript, WorkflowStep, WorkflowTrack } from './workflow-records.ts'

/** The clip that is being moved. Its old position counts as free. */
export interface MovingClip {
  readonly stepId?: string
  readonly audioId?: string
}

type Script = WorkflowScript | null | undefined

// Positions of clips on the lanes. All times are in milliseconds.

/** Returns the workflow's own list of music clips, not a copy. Earlier versions had a single clip. */
export function getAudios(script: Script): WorkflowAudioClip[] {
  if (Array.isArray(script?.audios)) return script.audios
  return script?.audio ? [script.audio] : []
}

/** Returns the workflow's own list of lanes, not a copy. Creates the lanes if there are none. */
export function ensureTracks(script: Script): WorkflowTrack[] {
  if (!script) return []
  if (!script.tracks?.length) script.tracks = workflowNormalizeTracks(script, [])
  return script.tracks
}

/** Returns the lanes from top to bottom, as a copy that includes missing ones. */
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
  const isOccupied = (clip: { readonly laneId?: string; readonly startMs?: number }, length: number) =>
    (clip.laneId || 'track_1') === laneId && rangesOverlap(Math.max(0, startMs), durationMs, clip.startMs || 0, length)
  return (
    (script?.steps ?? []).some(step => step.id !== stepId && isOccupied(step, stepLength(step))) ||
    getAudios(script).some(clip => clip.id !== audioId && isOccupied(clip, drawnAudioLength(clip)))
  )
}

/** Returns the preferred lane if it has room for the clip, else the first lane with room, else a new one. */
export function resolveLaneForClip(
  script: Script,
  preferredLaneId: string | null,
  startMs: number,
  durationMs: number,
  moving: MovingClip = {},
): string {
  const tracks = ensureTracks(script)
  const ids = [preferredLaneId || tracks[0]?.id || 'track_1', ...tracks.map(({ id }) => id)]
  const freeLaneId = ids.find(id => !laneHasCollision(script, id, startMs, durationMs, moving))
  if (freeLaneId) return freeLaneId
  const highest = Math.max(0, ...tracks.map(({ id }) => workflowTrackNumber(id)))
  const track = { id: `track_${highest + 1}`, label: trackLabel(nextLaneNumber(tracks)) }
  tracks.push(track)
  return track.id
}

/** Returns the length of the timeline as it is drawn: at least a minute, with room after the last clip. */
export function timelineDurationMs(script: Script): number {
  return Math.max(60_000, stepsEnd(script) + 30_000, audiosEnd(script) + 30_000)
}

export function timelineEndMs(script: Script): number {
  return Math.max(stepsEnd(script), audiosEnd(script))
}

/** Returns where the next run starts: at the playhead, or at 0 when the playhead is at the end of the workflow. */
export function runStartMs(script: WorkflowScript): number {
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

/** Returns the length of a music clip. 0 while its file has not been read. */
function audioLength({ trimEndMs, durationMs }: Pick<WorkflowAudioClip, 'trimEndMs' | 'durationMs'>): number {
  return trimEndMs || durationMs || 0
}

/** Returns the length that a music clip takes on its lane: half a minute while its real length is unknown. */
export function drawnAudioLength(clip: Pick<WorkflowAudioClip, 'trimEndMs' | 'durationMs'>): number {
  return audioLength(clip) || 30_000
}

function stepsEnd(script: Script): number {
  return (script?.steps ?? []).reduce((end, step) => Math.max(end, (step.startMs || 0) + stepLength(step)), 0)
}

function audiosEnd(script: Script): number {
  return getAudios(script).reduce((end, clip) => Math.max(end, (clip.startMs || 0) + audioLength(clip)), 0)
}
