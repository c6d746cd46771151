import { delay } from '../../../../shared/async/time-limit.ts'
import type { HotkeyList } from '../../../bridge/control-panel.ts'
import { apiService } from '../../services/api-service.ts'

const pauseMs = 1000
/** VTube Studio may read the hotkeys after the model, so an empty list counts only when it stays empty. */
const emptyReadsMs = 6000
const emptyReads = 2

/** The hotkeys of a model that has just come on stage. Null when VTube Studio does not tell them in time. */
export async function waitForExpressionHotkeys(timeoutMs = 30_000): Promise<HotkeyList | null> {
  const deadline = Date.now() + timeoutMs
  let last: HotkeyList | null = null
  let empty = { reads: 0, since: 0 }
  while (Date.now() < deadline) {
    const read = await readHotkeys()
    if (read) {
      last = read
      if (read.hotkeys.length > 0) return read
      empty = { reads: empty.reads + 1, since: empty.since || Date.now() }
      if (empty.reads >= emptyReads && Date.now() - empty.since >= emptyReadsMs) return read
    }
    await delay(pauseMs)
  }
  return last
}

async function readHotkeys(): Promise<HotkeyList | null> {
  try {
    const answer = await apiService.cpGetHotkeys()
    return answer.success && Array.isArray(answer.hotkeys) ? answer : null
  } catch (error) {
    console.warn('[GlobalOnboarding] waiting for hotkeys failed:', error)
    return null
  }
}
