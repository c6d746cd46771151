import { delay } from '../../../../shared/async/time-limit.ts'
import { isLauncherHotkeyID } from '../../../../shared/launcher-hotkeys.ts'
import type { HotkeyList } from '../../../bridge/control-panel.ts'
import { apiService } from '../../services/api-service.ts'

const pauseMs = 1000
/**
 * VTube Studio may read the hotkeys after it has loaded the model, so an empty list counts only after it has stayed
 * empty for 6 s.
 */
const emptyReadsMs = 6000
const emptyReads = 2

/**
 * Returns the hotkeys of a model that was just loaded, without those that the launcher has added. Null when VTube Studio
 * doesn't answer in time.
 */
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
    if (!answer.success || !Array.isArray(answer.hotkeys)) return null
    return { ...answer, hotkeys: answer.hotkeys.filter(({ hotkeyID }) => !isLauncherHotkeyID(hotkeyID)) }
  } catch (error) {
    console.warn('[GlobalOnboarding] waiting for hotkeys failed:', error)
    return null
  }
}
