import { createHash } from 'node:crypto'
import { backendStateFolder } from '../../platform/folders.ts'
import { type HeldName, holderOf, holdName } from '../../platform/held-names.ts'
import { endProcess, waitForEnd } from '../../platform/processes.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { RuntimeFailure } from './failures.ts'

/** Held by whoever changes what belongs to the runtime: its record, its models, the users' changes. */
export const runtimeClaim = 'runtime'
export const driveClaim = (letter: string) => `drive-${letter}`
export const watchdogClaim = (letter: string) => `watchdog-${letter}`
export const standInClaim = (letter: string) => `stand-in-${letter}`

/** Null when another process holds the claim. */
export function tryClaim(claim: string): Promise<HeldName | null> {
  return holdName(nameOf(claim))
}

export async function isClaimed(claim: string): Promise<boolean> {
  return (await holderOf(nameOf(claim))) !== null
}

/** Ends the process that holds the claim, unless it is this one. */
export async function endHolder(claim: string): Promise<void> {
  const holder = await holderOf(nameOf(claim))
  if (!holder || holder.pid === process.pid) return
  await endProcess(holder)
  await waitForEnd(holder, 5000)
}

/** Runs an operation while no other process runs one under the same claim; waits for its turn. */
export async function withClaim<Result>(claim: string, operation: () => Promise<Result>): Promise<Result> {
  const held = await waitForClaim(claim)
  try {
    return await operation()
  } finally {
    await held.release()
  }
}

/** Other users can take the name too. Theirs are no operations of ours, and might never end. */
async function waitForClaim(claim: string): Promise<HeldName> {
  let looksAtStrangers = 0
  for (let tries = 1; ; tries += 1) {
    const held = await tryClaim(claim)
    if (held) return held
    if (tries % 20 === 0) looksAtStrangers = (await isClaimed(claim)) ? 0 : looksAtStrangers + 1
    if (looksAtStrangers === 5) throw heldByStranger()
    await delay(50)
  }
}

function heldByStranger(): RuntimeFailure {
  return new RuntimeFailure('RUNTIME_CLAIMED_BY_OTHERS', {
    zh: '另一个用户或以管理员身份运行的程序占用了启动器所需的资源，请结束该程序或注销该用户后重试',
    en: 'A program of another user, or one that runs as administrator, is in the way. End it or sign that user out, then try again',
    ja: '別のユーザーのプログラム、または管理者として実行中のプログラムが妨げています。終了するか、そのユーザーをサインアウトしてから、もう一度お試しください',
  })
}

/** Each state folder has its own. */
function nameOf(claim: string): string {
  const owner = createHash('sha256').update(backendStateFolder()).digest('hex').slice(0, 16)
  return `quorel-${owner}-${claim}`
}
