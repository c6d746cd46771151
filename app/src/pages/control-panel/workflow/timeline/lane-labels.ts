import { i18n } from '../../../../services/i18n.ts'
import { numberInName } from '../tracks.ts'
import type { WorkflowTrack } from '../workflow-records.ts'

/** Returns the lane's name. Default names are shown in the user's language. */
export function laneLabel(track: WorkflowTrack): string {
  const index = numberInName(track)
  return index === null ? track.label.trim() : numberedLabel(index)
}

export function numberedLabel(index: number): string {
  return i18n.t('workflow.trackLabel', { index })
}
