import { delay } from '../../../shared/async/time-limit.ts'
import { isConnectionLost, type Result } from '../../../shared/results.ts'
import { apiService } from './api-service.ts'
import { configService } from './config-service.ts'

const maxSilenceMs = 4000

/**
 * Repeats a request for up to 4 s until VTube Studio answers: while it loads textures, it answers late or not at all.
 * Only for requests that may be repeated. A repeated request may report no change, since the first one may have worked.
 */
export async function retryUntilAnswered<Answer extends Result>(
  ask: (isRetry: boolean) => Promise<Answer>,
): Promise<Answer> {
  const end = performance.now() + maxSilenceMs
  for (let isRetry = false; ; isRetry = true) {
    const answer = await ask(isRetry)
    const mayStillAnswer = isConnectionLost(answer) && performance.now() < end
    if (!mayStillAnswer || (await isVtsClosed())) return answer
    await delay(250)
  }
}

/**
 * False when the check fails, since VTube Studio may still be running. Without a folder, checks the one that the user
 * has chosen.
 */
export async function isVtsClosed(folder?: string): Promise<boolean> {
  return (await whyVtsIsClosed(folder)) !== null
}

export type ClosedReason = 'missing' | 'disk-away' | 'closed'

/** Returns null while VTube Studio runs, and when the check fails. */
export async function whyVtsIsClosed(folder = configService.getVtsPath() ?? ''): Promise<ClosedReason | null> {
  const check = await apiService.checkVtsRunning(folder)
  if (!check.success || check.vts_running) return null
  if (check.vts_disk_away) return 'disk-away'
  return check.vts_found ? 'closed' : 'missing'
}

/** Returns when VTube Studio was started, in milliseconds since 1970. 0 when it doesn't run or the check fails. */
export async function vtsStartedAt(): Promise<number> {
  const check = await apiService.checkVtsRunning(configService.getVtsPath() ?? '')
  return check.success ? (check.vts_started_at ?? 0) : 0
}

/**
 * Finds out whether a request has worked although its answer got lost: VTube Studio answers late while it loads
 * textures. Returns the result of `look` for which `isDone` is true. Null when VTube Studio has refused the request, or
 * when nothing shows within 4 s.
 */
export async function findLateResult<Seen>(
  failed: Result,
  look: () => Promise<Seen | null>,
  isDone: (seen: Seen) => boolean,
  isOver: () => boolean = () => false,
): Promise<Seen | null> {
  if (!isConnectionLost(failed)) return null
  const end = performance.now() + maxSilenceMs
  while (performance.now() < end && !isOver()) {
    const seen = await look()
    if (seen !== null && isDone(seen)) return seen
    await delay(250)
  }
  return null
}
