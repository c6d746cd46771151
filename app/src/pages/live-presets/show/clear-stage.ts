import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import { apiService } from '../../../services/api-service.ts'
import { CPPlaybackCleanup } from '../../control-panel/workflow/cleanup/playback-cleanup.ts'
import type { PresetStage } from './preset-stage.ts'

const clearing = new SingleFlight<void>()

/** Ends the show, and takes from the stage what it has left there. */
export async function deactivateLivePreset(stage: PresetStage): Promise<void> {
  stage.clear()
  await clearing.run(async () => {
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
