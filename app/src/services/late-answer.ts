import { delay } from '../../../shared/async/time-limit.ts'
import { isConnectionLost, type Result } from '../../../shared/results.ts'
import { apiService } from './api-service.ts'
import { configService } from './config-service.ts'

const longestSilence = 4000

/**
 * For what may be asked for twice: a VTube Studio that loads textures hears it late, or not at all. When it is asked again
 * it may have done it already, and then tells of nothing.
 */
export async function untilHeard<Answer extends Result>(ask: (isAgain: boolean) => Promise<Answer>): Promise<Answer> {
  const end = performance.now() + longestSilence
  for (let isAgain = false; ; isAgain = true) {
    const answer = await ask(isAgain)
    const mayHearYet = isConnectionLost(answer) && performance.now() < end
    if (!mayHearYet || (await isVtsClosed())) return answer
    await delay(250)
  }
}

/** False when the check fails: VTube Studio may run and be on air. Without a folder, the chosen VTube Studio counts. */
export async function isVtsClosed(folder = configService.getVtsPath() ?? ''): Promise<boolean> {
  const check = await apiService.checkVtsRunning(folder)
  return check.success && !check.vts_running
}

/** Milliseconds since 1970; 0 when VTube Studio doesn't run or the check fails. */
export async function vtsStartedAt(): Promise<number> {
  const check = await apiService.checkVtsRunning(configService.getVtsPath() ?? '')
  return check.success ? (check.vts_started_at ?? 0) : 0
}

/**
 * A VTube Studio that loads textures answers late, and has done what it was asked all the same. Looks until that is to be
 * seen, and gives what was seen. Null when it has said no, or when nothing of it shows.
 */
export async function seenLate<Seen>(
  failed: Result,
  look: () => Promise<Seen | null>,
  isDone: (seen: Seen) => boolean,
  isOver: () => boolean = () => false,
): Promise<Seen | null> {
  if (!isConnectionLost(failed)) return null
  const end = performance.now() + longestSilence
  while (performance.now() < end && !isOver()) {
    const seen = await look()
    if (seen !== null && isDone(seen)) return seen
    await delay(250)
  }
  return null
}
