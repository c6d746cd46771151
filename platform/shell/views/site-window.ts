import { type Browser, runsHeadless } from '../browser.ts'
import type { Rectangle, ViewPlace } from '../types.ts'
import { frameOf, setBounds, type WindowFrame } from '../window-frame.ts'
import { makeWindowPart, type WindowPart } from './window-part.ts'
import { visibleAreas } from './window-shape.ts'

/** The window of a foreign site, laid over the launcher's page so that it looks like a part of it. */
export class SiteWindow {
  readonly #browser: Browser
  readonly #launcher: Browser
  readonly #part: Promise<WindowPart | null>
  /** Measured once: edge and title bar stay as they are, and a page that hangs could not tell them. */
  readonly #frame: Promise<WindowFrame>
  #fitting: NodeJS.Timeout | undefined

  constructor(browser: Browser, launcher: Browser, log: (text: string) => void) {
    this.#browser = browser
    this.#launcher = launcher
    this.#part = runsHeadless() ? Promise.resolve(null) : makeWindowPart(browser.processId, launcher.processId, log)
    this.#frame = this.#part.then(() => frameOf(browser))
    this.#frame.catch(() => {})
  }

  async show(place: ViewPlace): Promise<void> {
    const [part, frame, launcher] = await Promise.all([this.#part, this.#frame, frameOf(this.#launcher)])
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
    const areas = visibleAreas(within(page), Math.round(place.radius * launcher.zoom), covers)
    const fit = async () => {
      await setBounds(this.#browser, whole)
      part.setShape(areas, whole.width)
    }
    part.setVisible(true)
    clearTimeout(this.#fitting)
    // While a window appears, the browser may refuse a place, and it drops the shape when it hears of a new size.
    this.#fitting = setTimeout(() => fit().catch(() => {}), 300)
    await fit().catch(() => {})
  }

  /** The site runs on, as on a page that lies behind another window. */
  async hide(): Promise<void> {
    clearTimeout(this.#fitting)
    const part = await this.#part
    part?.setVisible(false)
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
