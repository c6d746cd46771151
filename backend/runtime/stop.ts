import { errorText } from '../../app/shared/results.ts'
import type { CommandResult } from '../command.ts'
import { closeProgram, installationAt } from '../vts/installation.ts'
import { withClaim } from './claim.ts'
import { describeError } from './failures.ts'
import { fallbackOf } from './model-cache.ts'
import { removeLinks } from './projection.ts'
import { findRuntime } from './record.ts'
import { type Kept, releaseRuntime } from './release.ts'
import { clearStage } from './vts-stage.ts'

export interface StopRequest {
  /** Empty when the caller knows none: then whatever runs on the letter. */
  readonly vtsFolder: string
  readonly letter: string
  /** VTube Studio stays open; only an encrypted model leaves its stage. */
  readonly keepVts: boolean
  log(text: string): void
}

/** Saves the users' changes, then takes the runtime away. Several at once do no harm: the later ones find nothing left. */
export async function stopRuntime(request: StopRequest): Promise<CommandResult> {
  const { vtsFolder, letter, keepVts, log } = request
  try {
    const folder = vtsFolder || (await findRuntime(letter))?.vtsFolder
    if (folder && !keepVts) await closeProgram(installationAt(folder))
    return await withClaim('runtime', async () => {
      const runtime = await findRuntime(letter, vtsFolder)
      if (!runtime) {
        if (folder) removeLinks(folder, letter)
        return { success: true, runtimeWasActive: false, cacheCommitted: true, vfsUnmounted: true }
      }
      if (keepVts) await clearStage(runtime, log).catch(error => log(`The stage was not cleared: ${errorText(error)}`))
      return describeStop(await releaseRuntime(runtime))
    })
  } catch (error) {
    return { ...describeError(error), runtimeWasActive: true, cacheCommitted: false, vfsUnmounted: false }
  }
}

function describeStop({ saved, discarded }: Kept): CommandResult {
  return {
    success: true,
    runtimeWasActive: true,
    cacheCommitted: discarded.length === 0,
    vfsUnmounted: true,
    cacheCommit: { saved, discarded },
    ...(discarded.length > 0 && { runtimeRecovered: true, fallbackCache: fallbackOf(discarded) }),
  }
}
