import { isRecord, textOf } from '../../shared/records.ts'
import { type AnyAnswer, errorText } from '../../shared/results.ts'
import { parseForeignJson } from '../json-file.ts'
import { findModelFiles, stemOf } from '../models/encrypted-models.ts'
import { configurationEnding } from '../models/plain-models.ts'
import { withLauncherHotkeys } from '../vts/hotkey-plan.ts'
import { installationAt } from '../vts/installation.ts'
import { changeModelFile, listModelFiles } from '../vts/model-file.ts'
import { forgetWritesOf } from '../vts/model-file-record.ts'
import { findOldModels, removeOldModels } from './first-generation.ts'
import {
  backUpChanges,
  changedModels,
  forgetChanges,
  hasChanges,
  loadChanges,
  restoreBefore,
  undoReset,
} from './model-cache.ts'

/** These follow a stop: no runtime is up, and all changes are in the cache. */

/** Models of the previous launcher stay: the user may be on the way back to it. */
export async function resetAllModels(): Promise<AnyAnswer> {
  const models = await changedModels()
  const backup = await backUpChanges('reset', models)
  await forgetKeys(models)
  for (const model of models) await forgetChanges(model)
  return { success: true, ...(backup && { recovery_backup: backup }) }
}

/** The launcher may show several model files under one name; `names` are their stems. */
export async function resetOneModel(vtsFolder: string, names: readonly string[]): Promise<AnyAnswer> {
  const backup = await backUpChanges('reset-model', names)
  await forgetKeys(names)
  for (const name of names) await forgetChanges(name)
  const oldModels = findOldModels(vtsFolder).filter(folder => names.includes(folder))
  removeOldModels(vtsFolder, oldModels)
  return { success: true, old_launcher_cleaned: oldModels.length, ...(backup && { recovery_backup: backup }) }
}

/** A reset is undone. Changed models without a state before the last session go back to their model files. */
export async function restorePreviousModels(vtsFolder: string): Promise<AnyAnswer> {
  const files = await findModelFiles(vtsFolder)
  const models = files.map(stemOf).filter(hasChanges)
  const backup = await backUpChanges('restore', models)
  await forgetKeys(models)
  let restored = await undoReset()
  let reset = 0
  for (const model of models) {
    if (await restoreBefore(model)) {
      restored += 1
    } else {
      await forgetChanges(model)
      reset += 1
    }
  }
  const mode = restored === 0 ? 'full_reset_fallback' : reset > 0 ? 'previous_restored_partial' : 'previous_restored'
  return {
    success: true,
    mode,
    restored_count: restored,
    reset_count: reset,
    ...(backup && { recovery_backup: backup }),
  }
}

/** Keys that still wait for VTube Studio belong to the state that the user gives up. The stop has kept them with it. */
async function forgetKeys(models: readonly string[]): Promise<void> {
  const changes = models.flatMap(loadChanges)
  for (const { content } of changes.filter(({ path }) => path.endsWith(configurationEnding))) {
    const configuration = parseForeignJson(String(content))
    if (isRecord(configuration)) await forgetWritesOf(textOf(configuration.ModelID))
  }
}

/** Removes the background and light hotkeys that the launcher wrote; all others stay. */
export async function cleanHotkeys(vtsFolder: string, log: (text: string) => void) {
  const { models } = installationAt(vtsFolder)
  const withoutOurs = withLauncherHotkeys({ backgrounds: [], overlays: [], itemScene: false })
  const counts = { removed: 0, changed: 0, errors: [] as string[] }
  for (const location of await listModelFiles(models)) {
    try {
      const changes = await changeModelFile(location, withoutOurs)
      counts.removed += changes.length
      if (changes.length > 0) counts.changed += 1
    } catch (error) {
      log(`${location.path}: ${errorText(error)}`)
      counts.errors.push(location.path)
    }
  }
  return counts
}
