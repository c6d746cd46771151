import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import { filledText } from './values.ts'
import type { WorkflowTrack } from './workflow-records.ts'

export const WORKFLOW_DEFAULT_TRACK_COUNT = 1

/** Lanes between the used ones are there too, but a damaged lane number must not make a thousand million of them. */
const mostEmptyLanes = 200

/** What the lanes depend on: a workflow, or what is left of one. */
interface LaneContent {
  readonly steps?: unknown
  readonly audios?: unknown
  readonly audio?: unknown
  readonly tracks?: unknown
}

/** 0 for a text that is no lane id. */
export function workflowTrackNumber(laneId: unknown): number {
  return isLaneId(laneId) ? Number(laneId.slice(lanePrefix.length)) || 1 : 0
}

export function workflowDefaultTracks(count: number = WORKFLOW_DEFAULT_TRACK_COUNT): WorkflowTrack[] {
  const length = Math.max(1, Math.floor(count) || 1)
  return Array.from({ length }, (_, index) => ({ id: `${lanePrefix}${index + 1}`, label: trackLabel(index + 1) }))
}

/** The highest number among the lanes in use. */
export function workflowNeededTrackCount(script: LaneContent): number {
  const numbers = contentOf(script).map(({ laneId }) => (laneId ? workflowTrackNumber(laneId) : 1))
  return numbers.reduce((most, number) => Math.max(most, number), 1)
}

/** The given lanes, and after them one for each that is in use without being there. */
export function workflowNormalizeTracks(script: LaneContent, rawTracks: unknown = script.tracks): WorkflowTrack[] {
  const needed = workflowNeededTrackCount(script)
  const given = Array.isArray(rawTracks) && rawTracks.length > 0 ? rawTracks.map(normalizedTrack) : null
  const tracks = given ?? workflowDefaultTracks(needed > mostEmptyLanes ? 1 : needed)
  const ids = new Set(tracks.map(({ id }) => id))
  for (const item of contentOf(script)) {
    const id = laneIdOf(item.laneId)
    if (ids.has(id)) continue
    ids.add(id)
    tracks.push({ id, label: trackLabel(nextLaneNumber(tracks)) })
  }
  return tracks
}

/** What one more lane is called: where some have been deleted, their number may be another one's. */
export function nextLaneNumber(tracks: readonly WorkflowTrack[]): number {
  const taken = new Set(tracks.map(numberInName))
  let number = tracks.length + 1
  while (taken.has(number)) number += 1
  return number
}

/** Null for a lane that the user has named. Those that nobody has named were stored in any of the languages. */
export function numberInName({ id, label }: WorkflowTrack): number | null {
  const name = label.trim()
  const standard = /^(?:轨道\s*|track\s+|トラック\s*)(\d+)$/i.exec(name)
  return name && !standard ? null : Number(standard?.[1]) || workflowTrackNumber(id) || 1
}

/** The lane of a step or clip. */
export function laneIdOf(laneId: unknown): string {
  return isLaneId(laneId) ? laneId : `${lanePrefix}1`
}

/** The stored default, which the views show in the user's language. */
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

/** Steps first, then clips. */
function contentOf({ steps, audios, audio }: LaneContent): readonly UnknownRecord[] {
  const clips = Array.isArray(audios) ? audios : [audio]
  return [...(Array.isArray(steps) ? steps : []), ...clips].filter(isRecord)
}

/** Longer numbers are damage, and could not be counted on from. */
function isLaneId(id: unknown): id is string {
  return typeof id === 'string' && /^track_\d{1,9}$/.test(id)
}

const lanePrefix = 'track_'
