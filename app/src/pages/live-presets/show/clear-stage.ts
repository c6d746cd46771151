import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import { apiService } from '../../../services/api-service.ts'
import { CPPlaybackCleanup } from '../../control-panel/workflow/cleanup/playback-cleanup.ts'

const clearing = new SingleFlight<void>()

/** Takes from the stage what a show has left there. */
export function clearStage(): Promise<void> {
  return clearing.run(async () => {
    await CPPlaybackCleanup.run()
    await clearPresetModelStyleLayer()
  })
}

/** What is still being removed would take parts of the next show along. */
export async function stageIsClear(): Promise<void> {
  await clearing.current
}

/** The user's own colours stay on the model. */
async function clearPresetModelStyleLayer(): Promise<void> {
  const answer = await apiService.cpModelStyleLayerSync('preset', { groups: [], forceApply: true })
  if (!answer.success) console.warn('[LivePreset] preset colours were not cleared:', answer.error)
}
