import { driveExists } from '../../platform/drives.ts'
import { isThereSync } from '../../platform/file-lookup.ts'
import { readEach } from '../../platform/read-each.ts'
import { fileStamp, findModelFiles, stemOf } from '../models/encrypted-models.ts'
import { foundAssets, readProtectedAssets } from '../protected/assets.ts'
import { installationAt, runningProgram } from '../vts/installation.ts'
import { isDriveUp } from './drive.ts'
import { linksIntoDrive, pathsOf } from './projection.ts'
import { findRuntime, type RuntimeRecord } from './record.ts'
import { isLockHeld, watchdogLock } from './runtime-lock.ts'
import { readWantedModel } from './wanted-model.ts'

/** State of the runtime on one drive letter. */
export interface RuntimeMountStatus {
  readonly active: boolean
  readonly owned_vfs_process: boolean
  readonly slow_runtime_present: boolean
  readonly watchdog_active: boolean
  readonly runtime_released: boolean
  readonly launcher_runtime_evidence: boolean
  readonly mount_path_exists: boolean
  readonly launcher_projection_present: boolean
  /** True when Windows started the runtime and VTube Studio doesn't run yet. */
  readonly waits_for_vts: boolean
}

export async function runtimeStatus(letter: string, vtsFolder: string): Promise<RuntimeMountStatus> {
  const runtime = await findRuntime(letter, vtsFolder)
  const folder = vtsFolder || runtime?.vtsFolder
  const driveIsUp = runtime?.mode === 'drive' && (await isDriveUp(runtime))
  const slowRuntime = runtime?.mode === 'slow' && hasCopies(runtime)
  const hasProjection = slowRuntime || (folder ? linksIntoDrive(folder, letter).length > 0 : false)
  const active = driveIsUp || slowRuntime
  return {
    active,
    owned_vfs_process: driveIsUp,
    slow_runtime_present: slowRuntime,
    watchdog_active: runtime !== null && (await isLockHeld(watchdogLock(letter))),
    runtime_released: !active,
    launcher_runtime_evidence: runtime !== null || hasProjection,
    mount_path_exists: await driveExists(letter),
    launcher_projection_present: hasProjection,
    waits_for_vts: runtime?.resident === true && (await runningProgram(installationAt(runtime.vtsFolder))) === null,
  }
}

/** True when all undamaged models are unpacked, so that a preparation would change nothing. */
async function isReady(runtime: RuntimeRecord, modelFiles: readonly string[]): Promise<boolean> {
  const isUp = runtime.mode === 'slow' ? hasCopies(runtime) : await isDriveUp(runtime)
  if (!isUp) return false
  const { found, refused } = await readEach(modelFiles, async file => {
    const name = stemOf(file)
    const model = runtime.models.find(candidate => candidate.name === name)
    return [model?.stamp, runtime.damaged[name]].includes(await fileStamp(file))
  })
  return refused.length === 0 && !found.includes(false)
}

/**
 * Tells whether the encrypted models are ready. They aren't while VTube Studio misses one, since another preparation is
 * needed then.
 */
export async function encryptedStatus(letter: string, vtsFolder: string) {
  const [runtime, files] = await Promise.all([findRuntime(letter, vtsFolder), findModelFiles(vtsFolder)])
  const isMissed = (await readWantedModel(vtsFolder)) !== null
  return {
    ready: runtime !== null && !isMissed && (await isReady(runtime, files)),
    has_encrypted_models: files.length > 0,
    has_protected_assets: foundAssets(await readProtectedAssets()).length > 0,
  }
}

/** True unless all models of slow mode have surely left VTube Studio's model folder. */
export function hasCopies(runtime: RuntimeRecord): boolean {
  return runtime.models.some(model => {
    try {
      return isThereSync(pathsOf(runtime, model).folder)
    } catch {
      return true
    }
  })
}
