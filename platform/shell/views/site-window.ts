import type { Protocol } from 'devtools-protocol'
import { Poll } from '../../../shared/async/poll.ts'
import { type Browser, runsHeadless } from '../browser.ts'
import type { Rectangle, ViewPlace } from '../types.ts'
import { frameOf, setBounds, type WindowFrame, windowOf } from '../window-frame.ts'
import { makeWindowPart, type WindowPart } from './window-part.ts'
import { visibleAreas } from './window-shape.ts'

/** Time for which a hidden site keeps running, since a dialog above it may close in a moment. */
const awakeMs = 3000

/** Window of a foreign website, placed over the launcher's page so that it looks like a part of it. */
export class SiteWindow {
  readonly #browser: Browser
  readonly #launcher: Browser
  readonly #part: Promise<WindowPart | null>
  /** Measured once: the edge and title bar never change, and a page that hangs can't be measured. */
  readonly #frame: Promise<WindowFrame>
  /**
   * Follows the launcher's window by polling, since no event reports its moves. Fails only when one of the two windows
   * is gone.
   */
  readonly #positionPoll = new Poll(120, () => this.#followLauncher().catch(() => {}))
  #position: ViewPlace | null = null
  #launcherBounds: Protocol.Browser.Bounds = {}
  #fitsLeft = 0
  #isAwake = false
  #sleepTimer: NodeJS.Timeout | undefined

  constructor(browser: Browser, launcher: Browser, log: (text: string) => void) {
    this.#browser = browser
    this.#launcher = launcher
    this.#part = runsHeadless() ? Promise.resolve(null) : makeWindowPart(browser.processId, launcher.processId, log)
    this.#frame = this.#part.then(() => frameOf(browser))
    this.#frame.catch(() => {})
    Promise.race([browser.pageClosed, launcher.pageClosed]).then(() => this.#positionPoll.stop())
  }

  async show(position: ViewPlace): Promise<void> {
    this.#position = position
    clearTimeout(this.#sleepTimer)
    const part = await this.#part
    if (!this.#isAwake) await part?.setVisible(true)
    this.#isAwake = true
    this.#fitsLeft = 2
    await this.#fit()
    this.#positionPoll.start()
  }

  async hide(): Promise<void> {
    this.#positionPoll.stop()
    const part = await this.#part
    part?.setShape([], 1)
    clearTimeout(this.#sleepTimer)
    this.#sleepTimer = setTimeout(() => {
      this.#isAwake = false
      part?.setVisible(false)
    }, awakeMs).unref()
  }

  /**
   * Hides the site while the launcher's window is dragged. The page shows a screenshot of the site meanwhile, which
   * follows the window better.
   */
  async #followLauncher(): Promise<void> {
    const part = await this.#part
    part?.applyMovesToOwner?.()
    const { bounds } = await windowOf(this.#launcher)
    const isMoving = JSON.stringify(bounds) !== JSON.stringify(this.#launcherBounds)
    this.#launcherBounds = bounds
    if (isMoving) {
      this.#fitsLeft = 2
      part?.setShape([], 1)
    } else if (this.#fitsLeft > 0) {
      await this.#fit()
    }
  }

  /** Called twice after each change: the browser drops the window's shape when it notices its new size. */
  async #fit(): Promise<void> {
    const [part, frame, launcher] = await Promise.all([this.#part, this.#frame, frameOf(this.#launcher)])
    const position = this.#position
    if (!position) return
    this.#fitsLeft -= 1
    this.#launcherBounds = launcher.bounds
    const page = onScreen(position, launcher)
    // Without a `WindowPart` the title bar can't be cut off, and must not cover the launcher's buttons
    if (!part) return setBounds(this.#browser, page)
    const windowArea = {
      left: page.left - frame.edge,
      top: page.top - frame.top,
      width: page.width + 2 * frame.edge,
      height: page.height + frame.top + frame.edge,
    }
    const within = (area: Rectangle) => ({ ...area, left: area.left - windowArea.left, top: area.top - windowArea.top })
    const covers = position.covers.map(cover => within(onScreen(cover, launcher)))
    await setBounds(this.#browser, windowArea)
    part.setShape(visibleAreas(within(page), Math.round(position.radius * launcher.zoom), covers), windowArea.width)
  }
}

function onScreen(position: Rectangle, { bounds, edge, top, zoom }: WindowFrame): Rectangle {
  return {
    left: Math.round((bounds.left ?? 0) + edge + position.left * zoom),
    top: Math.round((bounds.top ?? 0) + top + position.top * zoom),
    width: Math.round(position.width * zoom),
    height: Math.round(position.height * zoom),
  }
}
