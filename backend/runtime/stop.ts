import { type AnyAnswer, errorText } from '../../shared/results.ts'
import { closeAllPrograms, installationAt, runningProgram } from '../vts/installation.ts'
import { runtimeClaim, withClaim } from './claim.ts'
import { resultOf } from './failures.ts'
import { fallbackOf } from './model-cache.ts'
import { removeLinks } from './projection.ts'
import { allRuntimes, findRuntime } from './record.ts'
import { type Kept, releaseRuntime, tellDiscarded } from './release.ts'
import { clearStage } from './vts-stage.ts'

export interface StopRequest {
  /** Empty when the caller knows none: then whatever runs on the letter. */
  readonly vtsFolder: string
  readonly letter: string
  /** VTube Studio stays open; only an encrypted model leaves its stage. */
  readonly keepVts: boolean
  log(text: string): void
}

/**
 * Saves the users' changes, then takes the runtime away. Several at once do no harm: the later ones find nothing left.
 * `afterwards` may change what was saved and gives the result: nobody can bring the runtime up again before it is done.
 */
export async function stopRuntime(request: StopRequest, afterwards?: () => Promise<AnyAnswer>): Promise<AnyAnswer> {
  const { vtsFolder, letter, keepVts, log } = request
  const result = await resultOf(async () => {
    const folder = vtsFolder || (await findRuntime(letter))?.vtsFolder
    if (folder && !keepVts) await closeAllPrograms(installationAt(folder))
    return withClaim(runtimeClaim, async () => {
      const runtime = await findRuntime(letter, vtsFolder)
      if (runtime && keepVts) {
        await clearStage(runtime, log).catch(error => log(`The stage was not cleared: ${errorText(error)}`))
      }
      const kept = runtime ? await releaseRuntime(runtime) : null
      // of an earlier run that nobody remembers
      if (folder) removeLinks(folder, letter)
      if (!afterwards) return kept ? describeStop(kept) : nothingToStop
      await releaseLeftovers()
      return afterwards()
    })
  })
  return result.success ? result : { ...result, runtimeWasActive: true, cacheCommitted: false, vfsUnmounted: false }
}

/** All models share one cache: what lies behind another letter or folder would be saved over the change some day. */
async function releaseLeftovers(): Promise<void> {
  for (const runtime of await allRuntimes()) {
    const isOnAir = (await runningProgram(installationAt(runtime.vtsFolder))) !== null
    if (!isOnAir) await releaseRuntime(runtime)
  }
}

const nothingToStop = { success: true, runtimeWasActive: false, cacheCommitted: true, vfsUnmounted: true }

function describeStop({ saved, discarded }: Kept): AnyAnswer {
  tellDiscarded(discarded)
  return {
    success: true,
    runtimeWasActive: true,
    cacheCommitted: discarded.length === 0,
    vfsUnmounted: true,
    cacheCommit: { saved, discarded },
    ...(discarded.length > 0 && { runtimeRecovered: true, fallbackCache: fallbackOf(discarded) }),
  }
}
