import type { EditingHost } from '../host.ts'
import { lengthOr } from '../values.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import { addClips, copyOf, earliestOf, selectedClips, shifted, withRoom } from './actions.ts'
import { audiosIn, type Clip, clipsOf, stepsIn } from './clip.ts'

/** Milliseconds between a clip and its copy when it is pasted into the vertical list, which shows no playhead. */
const listOffsetMs = 100

/** Copies the selected clips. False when none is selected: clips that were copied before can still be pasted. */
export function copySelected(host: EditingHost): boolean {
  const selected = selectedClips(host)
  if (selected.length === 0) return false
  host._clipboardStep = selected.map(clip => copyOf(clip, { id: clip.data.id }))
  return true
}

/**
 * Pastes the copied clips into the current workflow. The first starts at the playhead, and the others keep their
 * distances.
 */
export function paste(host: EditingHost): boolean {
  const script = host._currentScript()
  const copied = host._clipboardStep
  if (!script || copied.length === 0) return false
  const isTimeline = host._viewMode === 'timeline'
  const shiftMs = isTimeline ? lengthOr(script.playheadMs) - earliestOf(copied) : listOffsetMs
  const pasted = copied.map(clip => shifted(copyOf(clip), shiftMs))
  addClips(host, script, isTimeline ? withFreeLanes(script, pasted) : pasted)
  // The playhead may be out of view
  const [first] = stepsIn(pasted)
  if (first) host._scrollStepIntoView(first.id)
  return true
}

/** Gives each pasted clip a lane with room, also beside the other pasted clips. */
function withFreeLanes(script: WorkflowScript, pasted: readonly Clip[]): readonly Clip[] {
  const placed: Clip[] = []
  for (const clip of pasted) {
    const all = [...clipsOf(script), ...placed]
    const filled = { ...script, steps: stepsIn(all), audios: audiosIn(all) }
    placed.push(withRoom(filled, clip, clip.data))
  }
  return placed
}
