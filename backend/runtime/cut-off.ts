import { renamePatiently } from '../../platform/files.ts'
import { hideProtectedAssets } from '../protected/projection.ts'
import { installationAt, runningProgram } from '../vts/installation.ts'
import { driveClaim, isClaimed, standInClaim, watchdogClaim } from './claim.ts'
import { removeModel } from './live-model.ts'
import { livePlaceOf } from './projection.ts'
import { driveFolder, newSession, type RuntimeRecord, saveRuntime } from './record.ts'
import { keepModel, tellDiscarded } from './release.ts'

/** True when the computer was switched off, or all that served the runtime was ended, and nobody can use what it left. */
export async function isCutOff({ letter, mode, vtsFolder }: RuntimeRecord): Promise<boolean> {
  for (const claim of [driveClaim, watchdogClaim, standInClaim]) if (await isClaimed(claim(letter))) return false
  // without its drive VTube Studio reaches no model; copies it may have on stage
  return mode === 'drive' || (await runningProgram(installationAt(vtsFolder))) === null
}

/**
 * The models of a runtime that was cut off go on as they lie there, but in a new session: what was changed until then is
 * the state before it. If that cannot be saved now, the old session goes on. Files that were young when the power went may
 * be blank, so their models are to be laid out anew.
 */
export async function takeUp(runtime: RuntimeRecord): Promise<RuntimeRecord> {
  if (!(await isCutOff(runtime))) return runtime
  const next = { ...runtime, session: newSession() }
  try {
    for (const model of runtime.models) {
      if ((await keepModel(runtime, model)) === 'unusable') tellDiscarded([model.name])
      if (!runtime.isOnDisk) removeModel(livePlaceOf(runtime, model))
    }
    if (!runtime.isOnDisk) await hideProtectedAssets(runtime)
    await saveRuntime(next)
    if (runtime.mode === 'drive') await renamePatiently(driveFolder(runtime), driveFolder(next))
    return next
  } catch {
    return runtime
  }
}
