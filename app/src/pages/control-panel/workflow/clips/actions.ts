import { filledText } from '../../../../../../shared/records.ts'
import { plainCopy } from '../../../../services/stored-record.ts'
import type { ClipPosition, EditingHost } from '../host.ts'
import { wfId } from '../ids.ts'
import { resolveLaneForClip } from '../timeline-model.ts'
import { workflowNormalizeTracks } from '../tracks.ts'
import { lengthOr } from '../values.ts'
import type { WorkflowAudioClip, WorkflowScript, WorkflowStep } from '../workflow-records.ts'
import { audiosIn, type Clip, clipsOf, keyOf, lengthOf, stepsIn } from './clip.ts'
import { setSelected } from './selection.ts'

// Changes of steps and music clips. Each change is saved at once. Unknown keys change nothing.

/** Moves or copies a clip to the lane, or to another lane when there is no room. */
export function placeClip(
  host: EditingHost,
  key: string,
  { laneId, startMs }: ClipPosition,
  mode: 'move' | 'copy',
): void {
  const script = host._currentScript()
  const clip = clipAt(script, key)
  if (!script || !clip) return
  const target = { startMs: lengthOr(startMs), laneId: laneId || clip.data.laneId }
  const placed = withRoom(script, mode === 'copy' ? copyOf(clip) : clip, target)
  const replaced = () => clipsOf(script).map(other => (other.data === clip.data ? placed : other))
  if (mode === 'copy') addClips(host, script, [placed])
  else saveClips(host, script, replaced())
}

/** Moves all selected clips by the same time. They keep their lanes and distances, and none starts before 0. */
export function moveSelectedClips(host: EditingHost, deltaMs: number): void {
  const script = host._currentScript()
  const selected = selectedClips(host)
  if (!script || selected.length === 0 || !Number.isFinite(deltaMs)) return
  const shift = shiftWithin(selected, deltaMs)
  const isSelected = (clip: Clip) => host._selectedStepIds.has(keyOf(clip))
  saveClips(
    host,
    script,
    clipsOf(script).map(clip => (isSelected(clip) ? shifted(clip, shift) : clip)),
  )
}

export function duplicateSelectedClips(host: EditingHost, deltaMs = 0): void {
  const script = host._currentScript()
  const selected = selectedClips(host)
  if (!script || selected.length === 0) return
  const shift = shiftWithin(selected, deltaMs || 0)
  addClips(
    host,
    script,
    selected.map(clip => shifted(copyOf(clip), shift)),
  )
}

/**
 * Returns the clip at the new time, on the given lane or on another lane with room. The clip's old position counts as
 * free.
 */
export function withRoom(script: WorkflowScript, clip: Clip, { laneId, startMs }: ClipPosition): Clip {
  const itself = clip.kind === 'step' ? { stepId: clip.data.id } : { audioId: clip.data.id }
  const freeLaneId = resolveLaneForClip(script, laneId, startMs, lengthOf(clip), itself)
  return withPosition(clip, { startMs, laneId: freeLaneId })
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
  return withPosition(clip, { startMs: Math.max(0, clip.data.startMs + shiftMs) })
}

function withPosition(clip: Clip, change: { readonly startMs: number; readonly laneId?: string }): Clip {
  return clip.kind === 'step'
    ? { kind: 'step', data: { ...clip.data, ...change } }
    : { kind: 'audio', data: { ...clip.data, ...change } }
}

/** Adds the clips to the workflow and selects them. */
export function addClips(host: EditingHost, script: WorkflowScript, added: readonly Clip[]): void {
  setSelected(host, added.map(keyOf))
  saveClips(host, script, [...clipsOf(script), ...added])
}

/** Deletes the clips with these keys. False when there are none. */
export function removeClips(host: EditingHost, keys: ReadonlySet<string>): boolean {
  const script = host._currentScript()
  const clips = clipsOf(script)
  const remaining = clips.filter(clip => !keys.has(keyOf(clip)))
  if (!script || remaining.length === clips.length) return false
  setSelected(
    host,
    [...host._selectedStepIds].filter(key => !keys.has(key)),
  )
  saveClips(host, script, remaining)
  return true
}

/** Saves the clips, and adds the lanes that they need. */
function saveClips(host: EditingHost, script: WorkflowScript, clips: readonly Clip[]): void {
  const [steps, audios] = [stepsIn(clips), audiosIn(clips)]
  const tracks = workflowNormalizeTracks({ steps, audios, tracks: script.tracks })
  host.store.updateScript(script.id, { steps, audios, tracks })
  host._renderWithScroll(true)
}

export function clipAt(script: WorkflowScript | null, key: string): Clip | null {
  return clipsOf(script).find(clip => keyOf(clip) === key) ?? null
}

/** Returns the selected clips in the order of the workflow, not in that of their selection. */
export function selectedClips(host: Pick<EditingHost, '_currentScript' | '_selectedStepIds'>): readonly Clip[] {
  return clipsOf(host._currentScript()).filter(clip => host._selectedStepIds.has(keyOf(clip)))
}

/** Rounds the shift, and limits it so that none of the clips starts before 0. */
export function shiftWithin(clips: readonly Clip[], deltaMs: number): number {
  return Math.max(Math.round(deltaMs), -earliestOf(clips))
}

export function earliestOf(clips: readonly Clip[]): number {
  return clips.reduce((earliest, { data }) => Math.min(earliest, data.startMs), Number.POSITIVE_INFINITY)
}
