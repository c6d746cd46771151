import { plainCopy } from '../../../../services/stored-record.ts'
import type { EditingHost } from '../host.ts'
import { wfId } from '../ids.ts'
import { resolveLaneForClip } from '../timeline-model.ts'
import { workflowNormalizeTracks } from '../tracks.ts'
import { filledText, lengthOr } from '../values.ts'
import type { WorkflowAudioClip, WorkflowScript, WorkflowStep } from '../workflow-records.ts'
import { audiosIn, type Clip, clipsOf, keyOf, lengthOf, stepsIn } from './clip.ts'
import { setSelected } from './selection.ts'

// Changes of what lies on the lanes. Each is stored at once. What names nothing changes nothing.

export interface LanePlace {
  readonly laneId: string
  readonly startMs: number
}

/** To the lane if there is room, else to one that has it. */
export function placeClip(host: EditingHost, key: string, { laneId, startMs }: LanePlace, way: 'move' | 'copy'): void {
  const script = host._currentScript()
  const clip = clipAt(script, key)
  if (!script || !clip) return
  const target = { startMs: lengthOr(startMs), laneId: laneId || clip.data.laneId }
  const placed = withRoom(script, way === 'copy' ? copyOf(clip) : clip, target)
  const replaced = () => clipsOf(script).map(other => (other.data === clip.data ? placed : other))
  if (way === 'copy') addClips(host, script, [placed])
  else saveClips(host, script, replaced())
}

/** All chosen clips keep their lanes and their distances. None gets before the beginning. */
export function moveSelectedClips(host: EditingHost, deltaMs: number): void {
  const script = host._currentScript()
  const chosen = chosenClips(host)
  if (!script || chosen.length === 0 || !Number.isFinite(deltaMs)) return
  const shift = shiftWithin(chosen, deltaMs)
  const isChosen = (clip: Clip) => host._selectedStepIds.has(keyOf(clip))
  saveClips(
    host,
    script,
    clipsOf(script).map(clip => (isChosen(clip) ? shifted(clip, shift) : clip)),
  )
}

export function duplicateSelectedClips(host: EditingHost, deltaMs = 0): void {
  const script = host._currentScript()
  const chosen = chosenClips(host)
  if (!script || chosen.length === 0) return
  const shift = shiftWithin(chosen, deltaMs || 0)
  addClips(
    host,
    script,
    chosen.map(clip => shifted(copyOf(clip), shift)),
  )
}

/** On the lane, or on another one when it is taken there. A clip never stands in its own way. */
export function withRoom(script: WorkflowScript, clip: Clip, { laneId, startMs }: LanePlace): Clip {
  const itself = clip.kind === 'step' ? { stepId: clip.data.id } : { audioId: clip.data.id }
  const free = resolveLaneForClip(script, laneId, startMs, lengthOf(clip), itself)
  return at(clip, { startMs, laneId: free })
}

export function copyOf(clip: Clip, overrides: { readonly id?: string } = {}): Clip {
  return clip.kind === 'step'
    ? { kind: 'step', data: copyStepObject(clip.data, overrides) }
    : { kind: 'audio', data: copyAudioObject(clip.data, overrides) }
}

export function copyStepObject(step: WorkflowStep, overrides: Partial<WorkflowStep> = {}): WorkflowStep {
  const displayName = filledText(step.displayName, step.targetName, step.resourceName, step.type)
  return { ...plainCopy(step), id: wfId('step'), displayName, ...overrides }
}

export function copyAudioObject(
  clip: WorkflowAudioClip,
  overrides: Partial<WorkflowAudioClip> = {},
): WorkflowAudioClip {
  return { ...plainCopy(clip), id: wfId('audio'), ...overrides }
}

export function shifted(clip: Clip, shiftMs: number): Clip {
  return at(clip, { startMs: Math.max(0, clip.data.startMs + shiftMs) })
}

function at(clip: Clip, change: { readonly startMs: number; readonly laneId?: string }): Clip {
  return clip.kind === 'step'
    ? { kind: 'step', data: { ...clip.data, ...change } }
    : { kind: 'audio', data: { ...clip.data, ...change } }
}

/** They become the selection. */
export function addClips(host: EditingHost, script: WorkflowScript, added: readonly Clip[]): void {
  setSelected(host, added.map(keyOf))
  saveClips(host, script, [...clipsOf(script), ...added])
}

/** True when something is gone. */
export function removeClips(host: EditingHost, keys: ReadonlySet<string>): boolean {
  const script = host._currentScript()
  const clips = clipsOf(script)
  const left = clips.filter(clip => !keys.has(keyOf(clip)))
  if (!script || left.length === clips.length) return false
  setSelected(
    host,
    [...host._selectedStepIds].filter(key => !keys.has(key)),
  )
  saveClips(host, script, left)
  return true
}

/** With a lane for each clip. */
function saveClips(host: EditingHost, script: WorkflowScript, clips: readonly Clip[]): void {
  const [steps, audios] = [stepsIn(clips), audiosIn(clips)]
  const tracks = workflowNormalizeTracks({ steps, audios, tracks: script.tracks })
  host.store.updateScript(script.id, { steps, audios, tracks })
  host._renderWithScroll(true)
}

export function clipAt(script: WorkflowScript | null, key: string): Clip | null {
  return clipsOf(script).find(clip => keyOf(clip) === key) ?? null
}

/** In the order of the workflow. */
export function chosenClips(host: Pick<EditingHost, '_currentScript' | '_selectedStepIds'>): readonly Clip[] {
  return clipsOf(host._currentScript()).filter(clip => host._selectedStepIds.has(keyOf(clip)))
}

/** The whole number of milliseconds that leaves the first of them at the beginning or behind it. */
export function shiftWithin(clips: readonly Clip[], deltaMs: number): number {
  return Math.max(Math.round(deltaMs), -earliestOf(clips))
}

export function earliestOf(clips: readonly Clip[]): number {
  return clips.reduce((earliest, { data }) => Math.min(earliest, data.startMs), Number.POSITIVE_INFINITY)
}
