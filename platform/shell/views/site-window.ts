import { type Browser, runsHeadless } from '../browser.ts'
import type { SystemWindow } from '../system-window.ts'
import type { Rectangle, ViewPlace } from '../types.ts'
import { frameOf, setBounds, type WindowFrame } from '../window-frame.ts'
import { joinWindows, type WindowPart } from './join-windows.ts'

export interface LauncherWindow {
  readonly browser: Browser
  readonly system: SystemWindow
}

/** The window of a foreign site, laid over the launcher's page so that it looks like a part of it. */
export class SiteWindow {
  readonly #browser: Browser
  readonly #launcher: LauncherWindow
  readonly #part: Promise<WindowPart>
  /** Measured once: edge and title bar stay as they are, and a page that hangs could not tell them. */
  readonly #frame: Promise<WindowFrame>
  #isVisible = true

  constructor(browser: Browser, launcher: LauncherWindow) {
    this.#browser = browser
    this.#launcher = launcher
    this.#part = joinWindows(browser, launcher.system)
    this.#frame = this.#part.then(() => frameOf(browser))
    this.#frame.catch(() => {})
  }

  async show(place: ViewPlace): Promise<void> {
    const [frame, part, launcher] = await Promise.all([this.#frame, this.#part, frameOf(this.#launcher.browser)])
    const page = onScreen(place, launcher)
    const whole = {
      left: page.left - frame.edge,
      top: page.top - frame.top,
      width: page.width + 2 * frame.edge,
      height: page.height + frame.top + frame.edge,
    }
    await this.#setVisible(true)
    await setBounds(this.#browser, whole)
    const isBare = part.showOnly(page, { whole, covers: place.covers.map(cover => onScreen(cover, launcher)) })
    // its title bar must not lie over the launcher's buttons
    if (!isBare && frame.top > 0) await setBounds(this.#browser, page)
  }

  hide(): Promise<void> {
    return this.#setVisible(false)
  }

  async #setVisible(visible: boolean): Promise<void> {
    if (visible === this.#isVisible || runsHeadless()) return
    this.#isVisible = visible
    await (await this.#part).setVisible(visible)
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
