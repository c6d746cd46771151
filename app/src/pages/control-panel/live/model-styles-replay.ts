import { failure, type Result } from '../../../../../shared/results.ts'
import { modelStyleRuntime } from '../model-styles/style-runtime.ts'

/** Gives the model on stage the user's colours back. What fails now is made good by the live bridge later. */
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
