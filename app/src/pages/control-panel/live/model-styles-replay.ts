import { failure, type Result } from '../../../../../shared/results.ts'
import { modelStyleRuntime } from '../model-styles/style-runtime.ts'

/** Applies the user's colours to the loaded model. After a failure the live bridge tries again later. */
export async function reapplyModelStyles(reason = 'model-change', modelID = ''): Promise<Result> {
  try {
    const result = await modelStyleRuntime.reapply({ reason, modelID })
    if (!result.success) console.warn('[CP] model colours:', reason, result.error)
    return result
  } catch (error) {
    console.warn('[CP] model colours:', reason, error)
    return failure(error)
  }
}
