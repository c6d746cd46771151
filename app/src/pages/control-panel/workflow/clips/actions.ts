import { plainCopy } from '../../../../services/stored-record.ts'
import type { EditingHost } from '../host.ts'
import { wfId } from '../ids.ts'
import type { WorkflowAudioClip, WorkflowScript, WorkflowStep } from '../records.ts'
import { WorkflowTimelineModel } from '../timeline-model.ts'
import { workflowNormalizeTracks } from '../tracks.ts'
import { filledText, lengthOr } from '../values.ts'
import { audiosIn, type Clip, clipKey, clipsOf, keyOf, lengthOf, stepsIn } from './clip.ts'
import { WorkflowTimelineSelection } from './selection.ts'

/** Changes of what lies on the lanes. Each is stored at once. What names nothing changes nothing. */
export const WorkflowTimelineActions = {
  /** To the lane if there is room, else to one that has it. */
  moveStepInTimeline(host: EditingHost, stepId: string, laneId: string, startMs: number): void {
    place(host, clipKey('step', stepId), laneId, startMs, 'move')
  },

  duplicateStepInTimeline(host: EditingHost, stepId: string, laneId: string, startMs: number): void {
    place(host, clipKey('step', stepId), laneId, startMs, 'copy')
  },

  moveAudioInTimeline(host: EditingHost, clipId: string, laneId: string, startMs: number): void {
    place(host, clipKey('audio', clipId), laneId, startMs, 'move')
  },

  duplicateAudioInTimeline(host: EditingHost, clipId: string, laneId: string, startMs: number): void {
    place(host, clipKey('audio', clipId), laneId, startMs, 'copy')
  },

  /** All chosen clips keep their lanes and their distances. None gets before the beginning. */
  moveSelectedClipsByDelta(host: EditingHost, deltaMs: number): void {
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
  },

  duplicateSelectedClips(host: EditingHost, deltaMs = 0): void {
    const script = host._currentScript()
    const chosen = chosenClips(host)
    if (!script || chosen.length === 0) return
    const shift = shiftWithin(chosen, deltaMs || 0)
    addClips(
      host,
      script,
      chosen.map(clip => shifted(copyOf(clip), shift)),
    )
  },

  deleteTimelineAudio(host: EditingHost, clipId: string): void {
    removeClips(host, new Set([clipKey('audio', clipId)]))
  },

  getTimelineClipData(host: EditingHost, key: string): WorkflowStep | WorkflowAudioClip | null {
    return clipAt(host._currentScript(), key)?.data ?? null
  },

  copyStepObject(step: WorkflowStep, overrides: Partial<WorkflowStep> = {}): WorkflowStep {
    const displayName = filledText(step.displayName, step.targetName, step.resourceName, step.type)
    return { ...plainCopy(step), id: wfId('step'), displayName, ...overrides }
  },

  copyAudioObject(clip: WorkflowAudioClip, overrides: Partial<WorkflowAudioClip> = {}): WorkflowAudioClip {
    return { ...plainCopy(clip), id: wfId('audio'), ...overrides }
  },
}

function place(host: EditingHost, key: string, laneId: string, startMs: number, way: 'move' | 'copy'): void {
  const script = host._currentScript()
  const clip = clipAt(script, key)
  if (!script || !clip) return
  const target = { startMs: lengthOr(startMs), laneId: laneId || clip.data.laneId }
  const placed = withRoom(script, way === 'copy' ? copyOf(clip) : clip, target)
  const replaced = () => clipsOf(script).map(other => (other.data === clip.data ? placed : other))
  if (way === 'copy') addClips(host, script, [placed])
  else saveClips(host, script, replaced())
}

/** On the lane, or on another one when it is taken there. A clip never stands in its own way. */
export function withRoom(
  script: WorkflowScript,
  clip: Clip,
  { laneId, startMs }: { readonly laneId: string; readonly startMs: number },
): Clip {
  const itself = clip.kind === 'step' ? { stepId: clip.data.id } : { audioId: clip.data.id }
  const free = WorkflowTimelineModel.resolveLaneForClip(script, laneId, startMs, lengthOf(clip), itself)
  return at(clip, { startMs, laneId: free })
}

export function copyOf(clip: Clip, overrides: { readonly id?: string } = {}): Clip {
  return clip.kind === 'step'
    ? { kind: 'step', data: WorkflowTimelineActions.copyStepObject(clip.data, overrides) }
    : { kind: 'audio', data: WorkflowTimelineActions.copyAudioObject(clip.data, overrides) }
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
  WorkflowTimelineSelection.setSelected(host, added.map(keyOf))
  saveClips(host, script, [...clipsOf(script), ...added])
}

/** True when something is gone. */
export function removeClips(host: EditingHost, keys: ReadonlySet<string>): boolean {
  const script = host._currentScript()
  const clips = clipsOf(script)
  const left = clips.filter(clip => !keys.has(keyOf(clip)))
  if (!script || left.length === clips.length) return false
  WorkflowTimelineSelection.setSelected(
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

function clipAt(script: WorkflowScript | null, key: string): Clip | null {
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
