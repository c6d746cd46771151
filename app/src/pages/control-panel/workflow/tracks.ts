import { filledText, isRecord, type UnknownRecord, valuesIn } from '../../../../../shared/records.ts'
import type { WorkflowTrack } from './workflow-records.ts'

export const WORKFLOW_DEFAULT_TRACK_COUNT = 1

/**
 * Up to this lane number, a workflow without stored lanes also gets the lanes between those in use. A damaged number would
 * create millions of them.
 */
const maxEmptyLanes = 200

/** The members of a workflow, perhaps a damaged one, that decide which lanes it has. */
interface LaneContent {
  readonly steps?: unknown
  readonly audios?: unknown
  readonly audio?: unknown
  readonly tracks?: unknown
}

/** Returns the number in a lane's id. 0 when the text is no lane id. */
export function workflowTrackNumber(laneId: unknown): number {
  return isLaneId(laneId) ? Number(laneId.slice(lanePrefix.length)) || 1 : 0
}

export function workflowDefaultTracks(count: number = WORKFLOW_DEFAULT_TRACK_COUNT): WorkflowTrack[] {
  const length = Math.max(1, Math.floor(count) || 1)
  return Array.from({ length }, (_, index) => ({ id: `${lanePrefix}${index + 1}`, label: trackLabel(index + 1) }))
}

/** Returns the highest number of a lane that has clips. */
export function workflowNeededTrackCount(script: LaneContent): number {
  const numbers = contentOf(script).map(({ laneId }) => (laneId ? workflowTrackNumber(laneId) : 1))
  return numbers.reduce((highest, number) => Math.max(highest, number), 1)
}

/** Returns the given lanes, followed by the missing lanes of steps and music clips. */
export function workflowNormalizeTracks(script: LaneContent, rawTracks: unknown = script.tracks): WorkflowTrack[] {
  const needed = workflowNeededTrackCount(script)
  const given = Array.isArray(rawTracks) && rawTracks.length > 0 ? rawTracks.map(normalizedTrack) : null
  const tracks = given ?? workflowDefaultTracks(needed > maxEmptyLanes ? 1 : needed)
  const ids = new Set(tracks.map(({ id }) => id))
  for (const item of contentOf(script)) {
    const id = laneIdOf(item.laneId)
    if (ids.has(id)) continue
    ids.add(id)
    tracks.push({ id, label: trackLabel(nextLaneNumber(tracks)) })
  }
  return tracks
}

/**
 * Returns the number for the name of a new lane. After deletions, a count of the lanes could repeat the name of
 * another.
 */
export function nextLaneNumber(tracks: readonly WorkflowTrack[]): number {
  const takenNumbers = new Set(tracks.map(numberInName))
  let number = tracks.length + 1
  while (takenNumbers.has(number)) number += 1
  return number
}

/**
 * Returns the number in a lane's default name, which is stored in any of the languages. Null when the user has named
 * the lane.
 */
export function numberInName({ id, label }: WorkflowTrack): number | null {
  const name = label.trim()
  const standard = /^(?:轨道\s*|track\s+|トラック\s*)(\d+)$/i.exec(name)
  return name && !standard ? null : Number(standard?.[1]) || workflowTrackNumber(id) || 1
}

/** Returns the lane id of a step or music clip. An invalid id is replaced by that of the first lane. */
export function laneIdOf(laneId: unknown): string {
  return isLaneId(laneId) ? laneId : `${lanePrefix}1`
}

/** Returns the default name of a lane, as it is stored. It is shown in the user's language. */
export function trackLabel(number: number): string {
  return `轨道 ${number}`
}

function normalizedTrack(track: unknown, index: number): WorkflowTrack {
  const { id, label }: UnknownRecord = isRecord(track) ? track : {}
  return {
    id: isLaneId(id) ? id : `${lanePrefix}${index + 1}`,
    label: filledText(label) || trackLabel(index + 1),
  }
}

/** Returns all steps and music clips, without damaged entries. */
function contentOf({ steps, audios, audio }: LaneContent): readonly UnknownRecord[] {
  const clips = Array.isArray(audios) ? audios : [audio]
  return [...valuesIn(steps), ...clips].filter(isRecord)
}

/** True for `track_` with up to nine digits. A longer number is damaged, and too large for numbering the next lane. */
function isLaneId(id: unknown): id is string {
  return typeof id === 'string' && /^track_\d{1,9}$/.test(id)
}

const lanePrefix = 'track_'
