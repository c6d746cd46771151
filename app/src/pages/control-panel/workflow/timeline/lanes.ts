/*
 * Adds and deletes lanes of the current script. Both functions take the lanes from `ensureTracks`,
 * write a new list to the store and then render. Without a script neither changes anything.
 */
import { i18n } from '../../../../services/i18n.ts'
import { showWarning } from '../../../../utils/toast.ts'
import * as cpUtils from '../../cp-utils.ts'
import { removeClips } from '../clips/actions.ts'
import { clipsOf, keyOf } from '../clips/clip.ts'
import type { EditingHost, WorkflowHost } from '../host.ts'
import { ensureTracks } from '../timeline-model.ts'
import { nextLaneNumber, workflowTrackNumber } from '../tracks.ts'
import type { WorkflowTrack } from '../workflow-records.ts'
import { numberedLabel } from './lane-labels.ts'

export function addLane(host: EditingHost): void {
  const script = host._currentScript()
  if (!script) return
  const tracks = ensureTracks(script)
  // The number in the id is counted apart from the one in the label. After lanes numbered 1 and 3
  // comes `track_4`, so a gap isn't filled; the 0 makes the first one `track_1`.
  const highest = Math.max(0, ...tracks.map(({ id }) => workflowTrackNumber(id)))
  const track: WorkflowTrack = { id: `track_${highest + 1}`, label: numberedLabel(nextLaneNumber(tracks)) }
  host.store.updateScript(script.id, { tracks: [...tracks, track] })
  host._renderWithScroll(true)
}

/** Deletes a lane with its clips. Asks first unless the lane is empty, because this can't be undone. */
export async function deleteLane(host: WorkflowHost, laneId: string): Promise<void> {
  const script = host._currentScript()
  const isEmpty = clipsOf(script).every(({ data }) => data.laneId !== laneId)
  if (!script) return
  // The last lane stays, and this is settled before the user is asked anything.
  if (ensureTracks(script).length < 2) return showWarning(i18n.t('workflow.keepOneTrack'))
  if (!isEmpty && !(await isWanted(host))) return
  // The clips may have changed while the question was open
  const clips = clipsOf(script).filter(({ data }) => data.laneId === laneId)
  // Clips go before their lane, so that none is left pointing to a lane that is gone.
  removeClips(host, new Set(clips.map(keyOf)))
  host.store.updateScript(script.id, { tracks: script.tracks.filter(({ id }) => id !== laneId) })
  host._renderWithScroll(true)
}

function isWanted(host: Pick<WorkflowHost, 't'>): Promise<boolean> {
  const [title, question, deletion] = ['workflow.deleteTrack', 'workflow.deleteTrackConfirm', 'cp.delete']
  return cpUtils.showConfirmDialog(host, i18n.t(title), i18n.t(question), i18n.t(deletion), 'destroys')
}
