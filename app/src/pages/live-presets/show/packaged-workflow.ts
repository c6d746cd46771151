import { firstFilledText, isRecord, recordOf, recordsIn, type UnknownRecord } from '../../../../../shared/records.ts'
import { plainCopy } from '../../../services/stored-record.ts'
import { normalizedScript } from '../../control-panel/workflow/normalize.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'

/** Returns a copy of a package's workflow that can be played. Null if the content isn't a workflow. */
export function packagedWorkflow(raw: unknown): WorkflowScript | null {
  if (!isRecord(raw)) return null
  const copy = plainCopy(raw)
  const steps = recordsIn(copy.steps).map(withAssetInMeta)
  return { ...normalizedScript({ ...copy, steps }), id: firstFilledText(copy.id), name: firstFilledText(copy.name) }
}

/** Moves the asset's id to `meta`. Older packages have it on the step itself. */
function withAssetInMeta({ assetId, ...step }: UnknownRecord): UnknownRecord {
  return { ...step, meta: { ...(firstFilledText(assetId) && { assetId }), ...recordOf(step.meta) } }
}
