import { readEach, requireAll } from '../../platform/read-each.ts'
import { textOf } from '../../shared/records.ts'
import { type AnyAnswer, errorText } from '../../shared/results.ts'
import { parseConfiguration } from '../models/plain-models.ts'
import { withLauncherHotkeys } from '../vts/hotkey-plan.ts'
import { installationAt } from '../vts/installation.ts'
import { changeModelFile, listModelFiles } from '../vts/model-file.ts'
import { forgetWritesOf } from '../vts/model-file-record.ts'
import { findOldModels, removeOldModels } from './first-generation.ts'
import { backUpChanges } from './model-backups.ts'
import { changedModels, forgetChanges, isAsDelivered, loadChanges } from './model-cache.ts'
import { isConfiguration } from './resaved-settings.ts'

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
  // A model that a restore has given its delivered state keeps the user's changes as the state before
  const changed = wanted.filter(model => !isAsDelivered(model))
  const { folder, models } = await backUpChanges(reason, changed)
  await dropPendingHotkeys(models)
  requireAll(await readEach(models, forgetChanges))
  return pathOf(folder)
}

interface BackupPath {
  readonly recovery_backup?: string
}

export function pathOf(backup: string | null): BackupPath {
  return backup === null ? {} : { recovery_backup: backup }
}

/** Drops hotkeys that have yet to be written into these models, since they belong to the state that is given up. */
export async function dropPendingHotkeys(models: readonly string[]): Promise<void> {
  const changes = models.flatMap(model => loadChanges(model).files)
  for (const { path, content } of changes) {
    if (isConfiguration(path)) await forgetWritesOf(textOf(parseConfiguration(String(content))?.ModelID))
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
