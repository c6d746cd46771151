import { rmSync } from 'node:fs'
import path from 'node:path'
import { delay } from '../../app/shared/async/time-limit.ts'
import { endProcess } from '../../platform/processes.ts'
import { stopDrive } from './drive.ts'
import { RuntimeFailure } from './failures.ts'
import { findHeldFile, keepChanges, removeModel, UnusableModel } from './live-model.ts'
import { saveChanges } from './model-cache.ts'
import { livePlaceOf, removeLinks } from './projection.ts'
import { forgetRuntime, type LiveModel, type RuntimeRecord, runtimeFolder } from './record.ts'

/** What became of the users' changes, by model. */
export interface Kept {
  readonly saved: readonly string[]
  /** Their live files could not be used; what was kept before stays. */
  readonly discarded: readonly string[]
}

/** Saves every change, then takes the runtime away. When saving fails, everything stays as it is. */
export async function releaseRuntime(runtime: RuntimeRecord): Promise<Kept> {
  const kept = await keepAll(runtime)
  if (runtime.mode === 'slow') removeCopies(runtime)
  removeLinks(runtime.vtsFolder, runtime.letter)
  if (runtime.watchdog && runtime.watchdog.pid !== process.pid) await endProcess(runtime.watchdog)
  await stopDrive(runtime, runtime.drive)
  await forgetRuntime(runtime.letter)
  removeFolder(runtimeFolder(runtime.letter))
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

export function fileInUse(file: string): RuntimeFailure {
  return new RuntimeFailure('PROJECTION_FILE_IN_USE', {
    zh: `模型文件正被其他程序占用：${file}`,
    en: `Another program is using a model file: ${file}`,
    ja: `モデルファイルが別のプログラムで使用中です：${file}`,
  })
}

/** Files that somebody still holds open are removed with the next runtime. */
function removeFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  } catch {
    // as above
  }
}
