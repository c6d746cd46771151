import path from 'node:path'
import { delay } from '../../shared/async/time-limit.ts'
import { tellUser } from '../notices.ts'
import { hideProtectedAssets } from '../protected/projection.ts'
import { installationAt } from '../vts/installation.ts'
import { restoreWaitingKeys } from '../vts/waiting-keys.ts'
import { endHolder, standInClaim, watchdogClaim } from './claim.ts'
import { stopDrive } from './drive.ts'
import { fileInUse } from './failures.ts'
import { findHeldFile, keepChanges, removeModel, UnusableModel } from './live-model.ts'
import { saveChanges } from './model-cache.ts'
import { livePlaceOf, removeLinks, snapshotFolder } from './projection.ts'
import { driveFolder, forgetRuntime, type LiveModel, type RuntimeRecord, removeFolder } from './record.ts'

/** What became of the users' changes, by model. */
export interface Kept {
  readonly saved: readonly string[]
  /** Their live files could not be used; what was kept before stays. */
  readonly discarded: readonly string[]
}

/** Saves every change, then takes the runtime away. When saving fails, everything stays as it is. */
export async function releaseRuntime(runtime: RuntimeRecord): Promise<Kept> {
  await restoreWaitingKeys(installationAt(runtime.vtsFolder).models, '', () => {})
  const kept = await keepAll(runtime)
  if (runtime.mode === 'slow') removeCopies(runtime)
  removeLinks(runtime.vtsFolder, runtime.letter)
  await hideProtectedAssets(runtime)
  await endHolder(watchdogClaim(runtime.letter))
  await endHolder(standInClaim(runtime.letter))
  await stopDrive(runtime.letter)
  removeFolder(snapshotFolder(runtime.letter))
  removeFolder(driveFolder(runtime))
  await forgetRuntime(runtime.letter)
  return kept
}

/** Saves what differs from the model file. A file that is just being written looks damaged for a moment. */
export async function keepModel(runtime: RuntimeRecord, model: LiveModel): Promise<'saved' | 'unchanged' | 'unusable'> {
  const place = livePlaceOf(runtime, model)
  for (let attempt = 1; ; attempt += 1) {
    try {
      const isSaved = await keepChanges(place, changes => saveChanges(model.name, runtime.session, changes))
      return isSaved ? 'saved' : 'unchanged'
    } catch (error) {
      if (!(error instanceof UnusableModel)) throw error
      if (attempt === 5) return 'unusable'
      await delay(200)
    }
  }
}

/** For callers whose user goes on with the models. */
export function tellDiscarded(models: readonly string[]): void {
  if (models.length === 0) return
  const names = models.join(', ')
  tellUser({
    zh: `${names}：VTube Studio 中的模型设置已损坏或丢失，已恢复为上次保存的状态`,
    en: `${names}: the settings in VTube Studio were damaged or missing. The state that was saved last is back`,
    ja: `${names}：VTube Studio 内のモデル設定が破損または消失していたため、前回保存した状態に戻しました`,
  })
}

async function keepAll(runtime: RuntimeRecord): Promise<Kept> {
  const saved: string[] = []
  const discarded: string[] = []
  for (const model of runtime.models) {
    const outcome = await keepModel(runtime, model)
    if (outcome === 'saved') saved.push(model.name)
    if (outcome === 'unusable') discarded.push(model.name)
  }
  return { saved, discarded }
}

function removeCopies(runtime: RuntimeRecord): void {
  const places = runtime.models.map(model => livePlaceOf(runtime, model))
  const held = places.map(findHeldFile).find(file => file !== null)
  if (held) throw fileInUse(held)
  for (const place of places) {
    try {
      removeModel(place)
    } catch {
      throw fileInUse(path.basename(place.folder))
    }
  }
}
