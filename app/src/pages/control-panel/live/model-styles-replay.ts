import { failure, type Result } from '../../../../../shared/results.ts'
import { apiService } from '../../../services/api-service.ts'
import { neighbours } from '../neighbours.ts'

/** Gives the model on stage the user's colours back. What fails now is made good by the live bridge later. */
export async function reapplyModelStyles(reason = 'model-change', modelID = ''): Promise<Result> {
  try {
    const runtime = neighbours.modelStyleRuntime
    const replay = { reason, modelID }
    const result = runtime?.reapply ? await runtime.reapply(replay) : await apiService.cpModelStyleReapply(replay)
    if (!result.success) console.warn('[CP] model colours:', reason, result.error)
    return result
  } catch (error) {
    console.warn('[CP] model colours:', reason, error)
    return failure(error)
  }
}
