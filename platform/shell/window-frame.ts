import type { Protocol } from 'devtools-protocol'
import type { Browser } from './browser.ts'

/** Position of a page in its window. All numbers except `zoom` are in the screen's own units. */
export interface WindowFrame {
  readonly bounds: Protocol.Browser.Bounds
  /** Width of the window's edge, on the left, on the right and below. */
  readonly edge: number
  /** Height of the window's edge and title bar above the page. */
  readonly top: number
  /** Screen units for each pixel of the page. */
  readonly zoom: number
}

export async function frameOf(browser: Browser): Promise<WindowFrame> {
  const [{ bounds }, { cssVisualViewport }] = await Promise.all([
    windowOf(browser),
    browser.page.send('Page.getLayoutMetrics'),
  ])
  const { clientWidth, clientHeight, zoom = 1 } = cssVisualViewport
  const { width = 0, height = 0 } = bounds
  const edge = Math.max(0, Math.round((width - clientWidth * zoom) / 2))
  return { bounds, edge, top: Math.max(0, Math.round(height - clientHeight * zoom - edge)), zoom }
}

export function windowOf({ session, pageId }: Browser): Promise<Protocol.Browser.GetWindowForTargetResponse> {
  return session.send('Browser.getWindowForTarget', { targetId: pageId })
}

export async function setBounds(browser: Browser, bounds: Protocol.Browser.Bounds): Promise<void> {
  const { windowId } = await windowOf(browser)
  await browser.session.send('Browser.setWindowBounds', { windowId, bounds })
}
