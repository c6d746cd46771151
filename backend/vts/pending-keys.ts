import { errorText } from '../../shared/results.ts'
import { withTriggers } from './hotkey-plan.ts'
import { changeModelFile, listModelFiles, type ModelLocation, readAgain } from './model-file.ts'
import { modelsWithPendingKeys, pendingWrites } from './model-file-record.ts'

/**
 * Writes changed keys into the files of models once more. VTube Studio saves a model's file when it unloads the model,
 * which overwrites keys that it hasn't loaded yet. Skips the current model `onStage`: its file would be overwritten
 * again. After a failure the keys stay recorded.
 */
export async function restorePendingKeys(
  modelsFolder: string,
  onStage: string,
  log: (text: string) => void,
): Promise<void> {
  const logFailure = (error: unknown) => log(`Changed keys are still waiting: ${errorText(error)}`)
  try {
    const waiting = (await modelsWithPendingKeys()).filter(modelID => modelID !== onStage)
    if (waiting.length === 0) return
    const files = (await listModelFiles(modelsFolder, logFailure)).filter(({ modelID }) => waiting.includes(modelID))
    for (const file of files.filter(hasUniqueID)) await restoreKeys(file).catch(logFailure)
  } catch (error) {
    logFailure(error)
  }
}

/** False for copies of a model, which have the same id: it's unknown which copy the keys were meant for. */
function hasUniqueID({ modelID }: ModelLocation, _index: number, all: readonly ModelLocation[]): boolean {
  return all.filter(other => other.modelID === modelID).length === 1
}

async function restoreKeys({ path, modelID }: ModelLocation): Promise<void> {
  const file = await readAgain({ path, modelID })
  if (!file) return
  const { triggers } = await pendingWrites({ modelID, timeSinceModelLoaded: Number.POSITIVE_INFINITY }, file.content)
  await changeModelFile(file, withTriggers(triggers))
}
