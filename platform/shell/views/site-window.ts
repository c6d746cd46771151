import type { Protocol } from 'devtools-protocol'
import { Poll } from '../../../shared/async/poll.ts'
import { type Browser, runsHeadless } from '../browser.ts'
import type { Rectangle, ViewPlace } from '../types.ts'
import { frameOf, setBounds, type WindowFrame, windowOf } from '../window-frame.ts'
import { makeWindowPart, type WindowPart } from './window-part.ts'
import { visibleAreas } from './window-shape.ts'

/** How long the site stays awake when it is out of sight: a dialog above it may be gone in a moment. */
const awakeMs = 3000

/** The window of a foreign site, laid over the launcher's page so that it looks like a part of it. */
export class SiteWindow {
  readonly #browser: Browser
  readonly #launcher: Browser
  readonly #part: Promise<WindowPart | null>
  /** Measured once: edge and title bar stay as they are, and a page that hangs could not tell them. */
  readonly #frame: Promise<WindowFrame>
  /** Nothing tells that the launcher's window has moved. It fails only when one of the two is gone. */
  readonly #follow = new Poll(120, () => this.#followLauncher().catch(() => {}))
  #place: ViewPlace | null = null
  #launcherBounds: Protocol.Browser.Bounds = {}
  #fitsLeft = 0
  #isAwake = false
  #sleep: NodeJS.Timeout | undefined

  constructor(browser: Browser, launcher: Browser, log: (text: string) => void) {
    this.#browser = browser
    this.#launcher = launcher
    this.#part = runsHeadless() ? Promise.resolve(null) : makeWindowPart(browser.processId, launcher.processId, log)
    this.#frame = this.#part.then(() => frameOf(browser))
    this.#frame.catch(() => {})
    Promise.race([browser.pageClosed, launcher.pageClosed]).then(() => this.#follow.stop())
  }

  async show(place: ViewPlace): Promise<void> {
    this.#place = place
    clearTimeout(this.#sleep)
    const part = await this.#part
    if (!this.#isAwake) await part?.setVisible(true)
    this.#isAwake = true
    this.#fitsLeft = 2
    await this.#fit()
    this.#follow.start()
  }

  async hide(): Promise<void> {
    this.#follow.stop()
    const part = await this.#part
    part?.setShape([], 1)
    clearTimeout(this.#sleep)
    this.#sleep = setTimeout(() => {
      this.#isAwake = false
      part?.setVisible(false)
    }, awakeMs).unref()
  }

  /** While the launcher's window is dragged, its page shows a picture of the site, which keeps up better. */
  async #followLauncher(): Promise<void> {
    const part = await this.#part
    part?.passOnMoves?.()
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

  /** Done twice: the browser drops the shape when it hears of its new size. */
  async #fit(): Promise<void> {
    const [part, frame, launcher] = await Promise.all([this.#part, this.#frame, frameOf(this.#launcher)])
    const place = this.#place
    if (!place) return
    this.#fitsLeft -= 1
    this.#launcherBounds = launcher.bounds
    const page = onScreen(place, launcher)
    // a title bar that cannot be cut off must not lie over the launcher's buttons
    if (!part) return setBounds(this.#browser, page)
    const whole = {
      left: page.left - frame.edge,
      top: page.top - frame.top,
      width: page.width + 2 * frame.edge,
      height: page.height + frame.top + frame.edge,
    }
    const within = (area: Rectangle) => ({ ...area, left: area.left - whole.left, top: area.top - whole.top })
    const covers = place.covers.map(cover => within(onScreen(cover, launcher)))
    await setBounds(this.#browser, whole)
    part.setShape(visibleAreas(within(page), Math.round(place.radius * launcher.zoom), covers), whole.width)
  }
}

function onScreen(place: Rectangle, { bounds, edge, top, zoom }: WindowFrame): Rectangle {
  return {
    left: Math.round((bounds.left ?? 0) + edge + place.left * zoom),
    top: Math.round((bounds.top ?? 0) + top + place.top * zoom),
    width: Math.round(place.width * zoom),
    height: Math.round(place.height * zoom),
  }
}
