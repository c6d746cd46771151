import type { EditingHost } from '../host.ts'
import { lengthOr } from '../values.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import { addClips, chosenClips, copyOf, earliestOf, shifted, withRoom } from './actions.ts'
import { audiosIn, type Clip, clipsOf, stepsIn } from './clip.ts'

/** Without a timeline there is no playhead to paste at: the copies follow their originals. */
const offsetInList = 100

/** False when nothing is chosen. Then what was copied before stays. */
export function copySelected(host: EditingHost): boolean {
  const chosen = chosenClips(host)
  if (chosen.length === 0) return false
  host._clipboardStep = chosen.map(clip => copyOf(clip, { id: clip.data.id }))
  return true
}

/** Into whatever workflow is open now, the first clip at the playhead and the others behind it as they were. */
export function paste(host: EditingHost): boolean {
  const script = host._currentScript()
  const copied = host._clipboardStep
  if (!script || copied.length === 0) return false
  const isTimeline = host._viewMode === 'timeline'
  const shiftMs = isTimeline ? lengthOr(script.playheadMs) - earliestOf(copied) : offsetInList
  const pasted = copied.map(clip => shifted(copyOf(clip), shiftMs))
  addClips(host, script, isTimeline ? besideEachOther(script, pasted) : pasted)
  // The playhead may stand out of view
  const [first] = stepsIn(pasted)
  if (first) host._scrollStepIntoView(first.id)
  return true
}

/** Each finds room among the clips that are there and those before it. */
function besideEachOther(script: WorkflowScript, pasted: readonly Clip[]): readonly Clip[] {
  const placed: Clip[] = []
  for (const clip of pasted) {
    const all = [...clipsOf(script), ...placed]
    const filled = { ...script, steps: stepsIn(all), audios: audiosIn(all) }
    placed.push(withRoom(filled, clip, clip.data))
  }
  return placed
}
