import { delay } from '../../../shared/async/time-limit.ts'
import type { ProtocolSession } from '../protocol.ts'

interface HandClick {
  readonly x: number
  readonly y: number
  /** Asked right before the press. */
  readonly isStillWanted: () => boolean
}

/**
 * A click at the pace of a hand; some sites take no other. It works in a window that is hidden or has no focus, too. False
 * when it was not wanted any more.
 */
export async function handClick(page: ProtocolSession, { x, y, isStillWanted }: HandClick): Promise<boolean> {
  const place = { x: Math.round(x), y: Math.round(y) }
  const press = { ...place, button: 'left', clickCount: 1 } as const
  await page.send('Emulation.setFocusEmulationEnabled', { enabled: true })
  try {
    await page.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...place })
    await delay(120)
    if (!isStillWanted()) return false
    await page.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press })
    await delay(70)
    await page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press })
    return true
  } finally {
    page.tell('Emulation.setFocusEmulationEnabled', { enabled: false })
  }
}
