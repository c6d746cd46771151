import { readEach, requireAll } from '../../platform/read-each.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { type AnyAnswer, errorText } from '../../shared/results.ts'
import { parseForeignJson } from '../json-file.ts'
import { findModelFiles, stemOf } from '../models/encrypted-models.ts'
import { configurationExtension } from '../models/plain-models.ts'
import { withLauncherHotkeys } from '../vts/hotkey-plan.ts'
import { installationAt } from '../vts/installation.ts'
import { changeModelFile, listModelFiles } from '../vts/model-file.ts'
import { forgetWritesOf } from '../vts/model-file-record.ts'
import { findOldModels, removeOldModels } from './first-generation.ts'
import { backUpChanges, findUndoableReset, undoReset } from './model-backups.ts'
import { changedModels, exchangeStates, forgetChanges, loadChanges, savedStateOf } from './model-cache.ts'

/** Call these functions only after the runtime was stopped, when all changes are saved. */

/**
 * Deletes the changes to all models. Models left by the launcher's first version stay, since the user may return to it.
 */
export async function resetAllModels(): Promise<AnyAnswer> {
  return { success: true, ...(await deleteChanges('reset', await changedModels())) }
}

/** Deletes the changes to the model files with these stems: the launcher may show several files under one name. */
export async function resetOneModel(vtsFolder: string, names: readonly string[]): Promise<AnyAnswer> {
  const backup = await deleteChanges('reset-model', names)
  const oldModels = findOldModels(vtsFolder).filter(folder => names.includes(folder))
  removeOldModels(vtsFolder, oldModels)
  return { success: true, old_launcher_cleaned: oldModels.length, ...backup }
}

async function deleteChanges(reason: string, wanted: readonly string[]): Promise<BackupPath> {
  const { folder, models } = await backUpChanges(reason, wanted)
  await dropPendingHotkeys(models)
  requireAll(await readEach(models, forgetChanges))
  return pathOf(folder)
}

interface BackupPath {
  readonly recovery_backup?: string
}

function pathOf(backup: string | null): BackupPath {
  return backup === null ? {} : { recovery_backup: backup }
}

/**
 * Undoes the last reset if no other model was changed since. Otherwise returns all models to the state before the reset
 * or their last session, or to their model files; the next call reverses that.
 */
export async function restorePreviousModels(vtsFolder: string): Promise<AnyAnswer> {
  const models = (await findModelFiles(vtsFolder)).map(file => savedStateOf(stemOf(file)))
  const reset = await findUndoableReset(models.map(({ name }) => name))
  const others = models.filter(({ name, hasChanges }) => hasChanges && !reset?.states.has(name))
  const isAlone = reset !== null && others.every(({ savedAt }) => savedAt < reset.at)
  const affected = [...(reset?.states.keys() ?? []), ...(isAlone ? [] : others.map(({ name }) => name))]
  const backup = await backUpChanges('restore', affected)
  await dropPendingHotkeys(backup.models)
  const undone = reset ? await undoReset(reset, backup.models, !isAlone) : []
  const exchanged = backup.models.filter(name => !reset?.states.has(name))
  return {
    success: true,
    ...(isAlone ? resetUndone(undone) : await exchangeAll(exchanged, undone.length)),
    ...pathOf(backup.folder),
  }
}

/** Result of restoring: how many models have an earlier state now, and how many start from their model files. */
interface Restored {
  readonly mode: 'reset_undone' | 'full_reset_fallback' | 'previous_restored_partial' | 'previous_restored'
  readonly restored_count: number
  readonly reset_count: number
  readonly restored_models?: readonly string[]
}

function resetUndone(models: readonly string[]): Restored {
  return { mode: 'reset_undone', restored_count: models.length, reset_count: 0, restored_models: models }
}

/** Returns models to the state before their last session. `restoredBefore`: number of models restored already. */
async function exchangeAll(models: readonly string[], restoredBefore: number): Promise<Restored> {
  const exchanged = requireAll(await readEach(models, exchangeStates))
  const restored = restoredBefore + exchanged.filter(Boolean).length
  const reset = restoredBefore + models.length - restored
  const mode = restored === 0 ? 'full_reset_fallback' : reset > 0 ? 'previous_restored_partial' : 'previous_restored'
  return { mode, restored_count: restored, reset_count: reset }
}

/** Drops hotkeys that have yet to be written into these models, since they belong to the state that is given up. */
async function dropPendingHotkeys(models: readonly string[]): Promise<void> {
  const changes = models.flatMap(model => loadChanges(model).files)
  for (const { content } of changes.filter(({ path }) => path.endsWith(configurationExtension))) {
    const configuration = parseForeignJson(String(content))
    if (isRecord(configuration)) await forgetWritesOf(textOf(configuration.ModelID))
  }
}

/** Removes the launcher's own hotkeys for backgrounds and lights from all models. */
export async function cleanHotkeys(vtsFolder: string, log: (text: string) => void) {
  const { models } = installationAt(vtsFolder)
  const withoutOurs = withLauncherHotkeys({ backgrounds: [], overlays: [], itemScene: false })
  const counts = { removed: 0, changed: 0, errors: [] as string[] }
  const skip = (error: unknown) => {
    log(errorText(error))
    counts.errors.push(errorText(error))
  }
  for (const location of await listModelFiles(models, skip)) {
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
