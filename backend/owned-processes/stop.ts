import { endProcess, waitForEnd } from '../../platform/processes.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { errorText } from '../../shared/results.ts'
import { describeProcess, type OwnedProcess } from './inventory.ts'
import { allKinds } from './owned-programs.ts'

export interface Stopped {
  readonly found: readonly OwnedProcess[]
  readonly remaining: readonly OwnedProcess[]
  readonly errors: readonly string[]
  /** True when the processes could not be listed at the end. All found ones then count as running. */
  readonly isUncertain: boolean
}

/** Ends the listed processes, but not their children, since the installer may be one. Waits until none of them runs. */
export async function stopAll(list: () => Promise<OwnedProcess[]>, timeoutMs = 15_000): Promise<Stopped> {
  const found = (await list()).sort((one, other) => allKinds.indexOf(one.kind) - allKinds.indexOf(other.kind))
  const errors: string[] = []
  for (const owned of found) {
    if (owned.pid === process.pid) errors.push(`Refused to stop cleanup helper PID ${owned.pid}`)
    else await end(owned).catch(error => errors.push(`PID ${owned.pid}: ${errorText(error)}`))
  }
  const deadline = Date.now() + timeoutMs
  try {
    for (;;) {
      await delay(250)
      const remaining = await list()
      if (remaining.length === 0 || Date.now() >= deadline) return { found, remaining, errors, isUncertain: false }
    }
  } catch (error) {
    return { found, remaining: found, errors: [...errors, `Recheck failed: ${errorText(error)}`], isUncertain: true }
  }
}

export function describeStop({ found, remaining, errors, isUncertain }: Stopped) {
  return {
    success: !isUncertain && remaining.length === 0,
    stopped: found.map(({ pid }) => pid),
    remaining: remaining.map(describeProcess),
    errors,
  }
}

/** Ends a process. Does nothing if it has ended meanwhile, even if another program got its id. */
async function end(owned: OwnedProcess): Promise<void> {
  await endProcess(owned)
  if (!(await waitForEnd(owned, 5000))) throw new Error('the process could not be ended')
}
