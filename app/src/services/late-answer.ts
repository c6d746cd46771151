import { delay } from '../../../shared/async/time-limit.ts'
import { isRecord, textOf } from '../../../shared/records.ts'
import type { Result } from '../../../shared/results.ts'
import { apiService } from './api-service.ts'
import { configService } from './config-service.ts'
import { englishIn } from './user-language.ts'

const longestSilence = 4000

/** For what may be asked for twice: a VTube Studio that loads textures hears it late, or not at all. */
export async function untilHeard<Answer extends Result>(ask: () => Promise<Answer>): Promise<Answer> {
  const end = performance.now() + longestSilence
  for (;;) {
    const answer = await ask()
    const mayHearYet = !answer.success && isTransportError(answer) && performance.now() < end
    if (!mayHearYet || (await isVtsClosed())) return answer
    await delay(250)
  }
}

/** Whoever is only silent may still do what he was asked. Another VTube Studio than the chosen one does not count. */
export async function isVtsClosed(): Promise<boolean> {
  const { success, vts_running } = await apiService.checkVtsRunning(configService.getVtsPath() ?? '')
  return success && !vts_running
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
  if (!isTransportError(failed)) return null
  const end = performance.now() + longestSilence
  while (performance.now() < end && !isOver()) {
    const seen = await look()
    if (seen !== null && isDone(seen)) return seen
    await delay(250)
  }
  return null
}

const transportWords = ['vts live bridge', 'websocket', 'connection', 'timeout', 'timed out']

/** The connection failed on the way. What was asked may have happened all the same. Takes a result or its error text. */
export function isTransportError(failure: unknown): boolean {
  const { error, message, data } = isRecord(failure) ? failure : { error: failure }
  const inner = isRecord(data) ? data.error : ''
  const text = (textOf(error) || textOf(message) || textOf(inner)).toLowerCase()
  return transportWords.some(word => text.includes(word))
}

/** VTube Studio answers, but nobody is on stage. That is no fault. */
export function isNoModelResult(result: Result & { readonly error_en?: string }): boolean {
  const text = (result.error || result.error_en || '').toLowerCase()
  return !result.success && ['当前没有加载模型', 'no model'].some(words => text.includes(words))
}

/** Whether a message, as the user reads it, says that VTube Studio cannot be reached. Downloads have connections, too. */
export function tellsOfLostVts(message: string): boolean {
  return [message, ...englishIn(message)].some(text => /VTS|VTube Studio/.test(text) && isTransportError(text))
}
