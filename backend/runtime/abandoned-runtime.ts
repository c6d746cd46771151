import { renameWithRetry } from '../../platform/files.ts'
import { hideProtectedAssets } from '../protected/projection.ts'
import { installationAt, runningProgram } from '../vts/installation.ts'
import { pathsOf } from './projection.ts'
import { driveFolder, newSession, type RuntimeRecord, saveRuntime, withoutStamp } from './record.ts'
import { forEachModel, saveModelChanges, warnOfDiscarded } from './release.ts'
import { isServed } from './runtime-lock.ts'
import { removeModel } from './unpacked-model.ts'

/** True when nothing serves the runtime any more and VTube Studio can't use its models, as after a power cut. */
export async function isAbandoned({ letter, mode, vtsFolder }: RuntimeRecord): Promise<boolean> {
  if (await isServed(letter)) return false
  // Without the drive VTube Studio can't read the models, but in slow mode it may show one
  return mode === 'drive' || (await runningProgram(installationAt(vtsFolder))) === null
}

/**
 * Continues a runtime after a power cut with its unpacked models, in a new session: the changes made before become the
 * state before the last session. Keeps the old session if these changes can't be saved now. Deletes models whose files
 * may be empty because Windows had not written them to the disk yet.
 */
export async function continueRuntime(runtime: RuntimeRecord): Promise<RuntimeRecord> {
  if (!(await isAbandoned(runtime))) return runtime
  const { isOnDisk, models } = runtime
  const { vtsSession: _, ...continued } = runtime
  const next = { ...continued, session: newSession(), models: isOnDisk ? models : models.map(withoutStamp) }
  try {
    await forEachModel(runtime, async model => {
      if ((await saveModelChanges(runtime, model)) === 'unusable') warnOfDiscarded([model.name])
    })
    await saveRuntime(next)
    if (!isOnDisk) {
      for (const model of models) removeModel(pathsOf(runtime, model))
      await hideProtectedAssets(runtime)
    }
    if (runtime.mode === 'drive') await renameWithRetry(driveFolder(runtime), driveFolder(next))
    return next
  } catch {
    return runtime
  }
}
