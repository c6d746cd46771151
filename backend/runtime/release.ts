import path from 'node:path'
import { readEach, requireAll } from '../../platform/read-each.ts'
import { delay } from '../../shared/async/time-limit.ts'
import type { Text } from '../failures.ts'
import { checkModelsFolderExists } from '../models/vts-folder.ts'
import { warnUser } from '../notices.ts'
import { hideProtectedAssets } from '../protected/projection.ts'
import { installationAt } from '../vts/installation.ts'
import { restorePendingKeys } from '../vts/pending-keys.ts'
import { stopDrive } from './drive.ts'
import { fileInUse } from './failures.ts'
import { loadChanges, saveChanges } from './model-cache.ts'
import { pathsOf, removeLinks, snapshotFolder } from './projection.ts'
import { driveFolder, forgetRuntime, type RuntimeRecord, removeFolder, type UnpackedModel } from './record.ts'
import { endLockHolder, standInLock, watchdogLock } from './runtime-lock.ts'
import {
  type ChangeStore,
  findLockedFile,
  isUnpacked,
  removeModel,
  saveChangedFiles,
  UnusableModel,
} from './unpacked-model.ts'

/** Names of the models whose changes were saved or lost. */
export interface SavedChanges {
  readonly saved: readonly string[]
  /** Models whose unpacked files were damaged. Changes saved earlier are kept. */
  readonly discarded: readonly string[]
}

/**
 * Saves all changes, then removes the runtime. If saving fails, the runtime stays. Throws `VtsFolderMissing` in slow
 * mode while the disk with the models isn't connected.
 */
export async function releaseRuntime(runtime: RuntimeRecord): Promise<SavedChanges> {
  await restorePendingKeys(installationAt(runtime.vtsFolder).models, '', () => {})
  const kept = await saveAllChanges(runtime)
  if (runtime.mode === 'slow') removeCopies(runtime)
  removeLinks(runtime.vtsFolder, runtime.letter)
  await hideProtectedAssets(runtime)
  await endLockHolder(watchdogLock(runtime.letter))
  await endLockHolder(standInLock(runtime.letter))
  await stopDrive(runtime.letter)
  removeFolder(snapshotFolder(runtime.letter))
  removeFolder(driveFolder(runtime))
  await forgetRuntime(runtime.letter)
  return kept
}

/** Saves the user's changes to a model. Retries when a file is damaged, since VTube Studio may be writing it. */
export async function saveModelChanges(
  runtime: RuntimeRecord,
  model: UnpackedModel,
): Promise<'saved' | 'unchanged' | 'unusable'> {
  if (runtime.mode === 'slow') await checkModelsFolderExists(runtime.vtsFolder)
  const paths = pathsOf(runtime, model)
  // A preparation was ended while it unpacked the model
  if (model.stamp === '' && !isUnpacked(paths)) return 'unchanged'
  const store: ChangeStore = {
    load: () => loadChanges(model.name),
    save: changes => saveChanges(model.name, runtime.vtsSession ?? runtime.session, changes),
  }
  for (let attempt = 1; ; attempt += 1) {
    try {
      const { isSaved, unreadable } = await saveChangedFiles(paths, store)
      if (unreadable.length > 0) warnUser(notSaved(model.name, unreadable))
      return isSaved ? 'saved' : 'unchanged'
    } catch (error) {
      if (!(error instanceof UnusableModel)) throw error
      if (attempt === 5) return 'unusable'
      await delay(200)
    }
  }
}

function notSaved(model: string, files: readonly string[]): Text {
  const names = files.join(', ')
  return {
    zh: `${model}：无法读取 ${names}，对它的修改没有保存，其他修改均已保存`,
    en: `${model}: ${names} cannot be read, so your changes to it are not saved. All others are`,
    ja: `${model}：${names} を読み取れないため、その変更は保存されていません。他の変更はすべて保存しました`,
  }
}

/** Tells the user whose model settings were damaged and replaced by the last saved ones. */
export function warnOfDiscarded(models: readonly string[]): void {
  if (models.length === 0) return
  const names = models.join(', ')
  warnUser({
    zh: `${names}：VTube Studio 中的模型设置已损坏或丢失，已恢复为上次保存的状态`,
    en: `${names}: the settings in VTube Studio were damaged or missing. The state that was saved last is back`,
    ja: `${names}：VTube Studio 内のモデル設定が破損または消失していたため、前回保存した状態に戻しました`,
  })
}

async function saveAllChanges(runtime: RuntimeRecord): Promise<SavedChanges> {
  const saved: string[] = []
  const discarded: string[] = []
  await forEachModel(runtime, async model => {
    const outcome = await saveModelChanges(runtime, model)
    if (outcome === 'saved') saved.push(model.name)
    if (outcome === 'unusable') discarded.push(model.name)
  })
  return { saved, discarded }
}

/** Calls `save` for all models at the same time, even if it fails for one. Throws the first error at the end. */
export async function forEachModel(
  { models }: Pick<RuntimeRecord, 'models'>,
  save: (model: UnpackedModel) => Promise<void>,
): Promise<void> {
  requireAll(await readEach(models, save))
}

function removeCopies(runtime: RuntimeRecord): void {
  const unpacked = runtime.models.map(model => pathsOf(runtime, model))
  const lockedFile = unpacked.map(findLockedFile).find(file => file !== null)
  if (lockedFile) throw fileInUse(lockedFile)
  for (const paths of unpacked) {
    try {
      removeModel(paths)
    } catch {
      throw fileInUse(path.basename(paths.folder))
    }
  }
}
