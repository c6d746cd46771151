import { i18n } from '../../../../services/i18n.ts'
import type { WorkflowTrack } from '../records.ts'
import { workflowTrackNumber } from '../tracks.ts'

/** Lanes that nobody has named are called in the user's language, whatever language they were stored in. */
export function laneLabel({ id, label }: WorkflowTrack): string {
  const name = label.trim()
  const standard = /^(?:轨道\s*|track\s+|トラック\s*)(\d+)$/i.exec(name)
  if (name && !standard) return name
  return numberedLabel(Number(standard?.[1]) || workflowTrackNumber(id) || 1)
}

export function numberedLabel(index: number): string {
  return i18n.t('workflow.trackLabel', { index })
}
