import { delay } from '../../../shared/async/time-limit.ts'
import type { ProtocolSession } from '../protocol.ts'

interface SimulatedClick {
  readonly x: number
  readonly y: number
  /** Called right before the mouse button is pressed. The click is cancelled when it returns false. */
  readonly isStillWanted: () => boolean
}

/**
 * Clicks as slowly as a human, since some sites ignore faster clicks. Also works in a window that is hidden or has no
 * focus. False when `isStillWanted` has returned false.
 */
export async function simulateClick(page: ProtocolSession, { x, y, isStillWanted }: SimulatedClick): Promise<boolean> {
  const point = { x: Math.round(x), y: Math.round(y) }
  const press = { ...point, button: 'left', clickCount: 1 } as const
  await page.send('Emulation.setFocusEmulationEnabled', { enabled: true })
  try {
    await page.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point })
    await delay(120)
    if (!isStillWanted()) return false
    await page.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press })
    await delay(70)
    await page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press })
    return true
  } finally {
    page.sendAndForget('Emulation.setFocusEmulationEnabled', { enabled: false })
  }
}
