import { errorText } from '../../shared/results.ts'
import { withTriggers } from './hotkey-plan.ts'
import { changeModelFile, listModelFiles, type ModelLocation, readAgain } from './model-file.ts'
import { modelsWithWaitingKeys, waitingWrites } from './model-file-record.ts'

/**
 * When VTube Studio lets go of a model, it saves the model's file over the keys that wait there for its next load. They
 * are written once more, so that this load finds them. What fails goes on waiting. `onStage` is left alone: its file
 * would be saved over again.
 */
export async function restoreWaitingKeys(
  modelsFolder: string,
  onStage: string,
  log: (text: string) => void,
): Promise<void> {
  try {
    const waiting = (await modelsWithWaitingKeys()).filter(modelID => modelID !== onStage)
    if (waiting.length === 0) return
    const files = (await listModelFiles(modelsFolder)).filter(({ modelID }) => waiting.includes(modelID))
    for (const file of files.filter(isOnlyOne)) await restoreKeys(file)
  } catch (error) {
    log(`Changed keys are still waiting: ${errorText(error)}`)
  }
}

/** Of copies with one id nobody knows which was meant. */
function isOnlyOne({ modelID }: ModelLocation, _index: number, all: readonly ModelLocation[]): boolean {
  return all.filter(other => other.modelID === modelID).length === 1
}

async function restoreKeys({ path, modelID }: ModelLocation): Promise<void> {
  const file = await readAgain({ path, modelID })
  if (!file) return
  const { triggers } = await waitingWrites({ modelID, timeSinceModelLoaded: Number.POSITIVE_INFINITY }, file.content)
  await changeModelFile(file, withTriggers(triggers))
}
