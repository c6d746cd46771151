import { type AnyAnswer, errorText } from '../../shared/results.ts'
import { VtsFolderMissing } from '../models/vts-folder.ts'
import { closeAllPrograms, installationAt, runningProgram } from '../vts/installation.ts'
import { rememberStop } from './autostart.ts'
import { resultOf } from './failures.ts'
import { fallbackOf } from './model-cache.ts'
import { removeLinks } from './projection.ts'
import { allRuntimes, findRuntime, type RuntimeRecord, runtimesOf } from './record.ts'
import { releaseRuntime, type SavedChanges, warnOfDiscarded } from './release.ts'
import { runtimeLock, withLock } from './runtime-lock.ts'
import { unloadEncryptedModel } from './vts-stage.ts'

export interface StopRequest {
  /** Empty to stop any runtime on the drive letter. */
  readonly vtsFolder: string
  readonly letter: string
  /** True to leave VTube Studio open, and only unload an encrypted model. */
  readonly keepVts: boolean
  /** True to remove the runtime even if VTube Studio can't unload its encrypted model. */
  readonly isForced?: boolean
  log(text: string): void
}

/**
 * Saves the user's changes, then removes the runtime. `afterwards` may change what was saved and returns the answer; no
 * other process can prepare the runtime before it has finished.
 */
export async function stopRuntime(request: StopRequest, afterwards?: () => Promise<AnyAnswer>): Promise<AnyAnswer> {
  const { vtsFolder, letter, keepVts, isForced = false, log } = request
  const result = await resultOf(async () => {
    const folder = vtsFolder || (await findRuntime(letter))?.vtsFolder
    if (folder && !keepVts) await closeAllPrograms(installationAt(folder))
    return withLock(runtimeLock, async () => {
      await rememberStop().catch(error => log(`A start at sign-in may undo this stop: ${errorText(error)}`))
      const runtime = await findRuntimeToStop(letter, vtsFolder)
      if (runtime && keepVts) {
        await unloadEncryptedModel(runtime, log).catch(error => {
          log(`The stage was not cleared: ${errorText(error)}`)
          if (!isForced) throw error
        })
      }
      const kept = runtime ? await releaseRuntime(runtime) : null
      if (folder) removeForgottenLinks(folder, letter, log)
      if (!afterwards) return kept ? describeStop(kept) : nothingToStop
      await releaseLeftovers()
      return afterwards()
    })
  })
  return result.success ? result : { ...result, runtimeWasActive: true, cacheCommitted: false, vfsUnmounted: false }
}

/** Removes links left by an earlier run. Errors are only logged, since these links lead nowhere. */
function removeForgottenLinks(vtsFolder: string, letter: string, log: StopRequest['log']): void {
  try {
    removeLinks(vtsFolder, letter)
  } catch (error) {
    log(`Links into the drive were not removed: ${errorText(error)}`)
  }
}

/** Finds the runtime by its letter, or else by its VTube Studio folder, since an installer may not know the letter. */
async function findRuntimeToStop(letter: string, vtsFolder: string): Promise<RuntimeRecord | null> {
  const runtime = await findRuntime(letter, vtsFolder)
  if (runtime || vtsFolder === '') return runtime
  return (await runtimesOf(vtsFolder))[0] ?? null
}

/**
 * Releases all other runtimes that VTube Studio doesn't use. They would later save their state over the models' common
 * cache.
 */
async function releaseLeftovers(): Promise<void> {
  for (const runtime of await allRuntimes()) {
    const isOnAir = (await runningProgram(installationAt(runtime.vtsFolder))) !== null
    if (!isOnAir) await releaseRuntime(runtime).catch(ignoreMissingFolder)
  }
}

/** Ignores that a disk isn't connected, which must not keep the user from a reset. */
function ignoreMissingFolder(error: unknown): void {
  if (!(error instanceof VtsFolderMissing)) throw error
}

const nothingToStop = { success: true, runtimeWasActive: false, cacheCommitted: true, vfsUnmounted: true }

function describeStop({ saved, discarded }: SavedChanges): AnyAnswer {
  warnOfDiscarded(discarded)
  return {
    success: true,
    runtimeWasActive: true,
    cacheCommitted: discarded.length === 0,
    vfsUnmounted: true,
    cacheCommit: { saved, discarded },
    ...(discarded.length > 0 && { runtimeRecovered: true, fallbackCache: fallbackOf(discarded) }),
  }
}
