import { rmSync } from 'node:fs'
import { delay } from '../../app/shared/async/time-limit.ts'
import { endProcess } from '../../platform/processes.ts'
import { stopDrive } from './drive.ts'
import { RuntimeFailure } from './failures.ts'
import { findHeldFile, keepChanges, removeModel, UnusableModel } from './live-model.ts'
import { saveChanges } from './model-cache.ts'
import { livePlaceOf, removeLinks } from './projection.ts'
import { forgetRuntime, type LiveModel, type RuntimeRecord, runtimeFolder } from './record.ts'

/** What became of the users' changes. */
export interface Kept {
  readonly saved: readonly string[]
  /** Models whose live files could not be used; what was kept before stays. */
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

export async function keepAll(runtime: RuntimeRecord): Promise<Kept> {
  const saved: string[] = []
  const discarded: string[] = []
  for (const model of runtime.models) {
    if (model.stamp === '') continue
    try {
      if (await keepModel(runtime, model)) saved.push(model.name)
    } catch (error) {
      if (!(error instanceof UnusableModel)) throw error
      discarded.push(model.name)
    }
  }
  return { saved, discarded }
}

/** A file that is just being written looks damaged for a moment. */
export async function keepModel(runtime: RuntimeRecord, model: LiveModel): Promise<boolean> {
  const keep = () =>
    keepChanges(livePlaceOf(runtime, model), changes => saveChanges(model.name, runtime.session, changes))
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await keep()
    } catch (error) {
      if (!(error instanceof UnusableModel) || attempt === 5) throw error
      await delay(200)
    }
  }
}

function removeCopies(runtime: RuntimeRecord): void {
  const places = runtime.models.map(model => livePlaceOf(runtime, model))
  const held = places.map(findHeldFile).find(file => file !== null)
  if (held) throw fileInUse(held)
  for (const place of places) removeModel(place)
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
