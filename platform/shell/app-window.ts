/*
 * Drives one browser page over the DevTools protocol and offers it as a window that can be shown,
 * focused, closed and given input. The constructor subscribes to the page's events before it
 * navigates, so that no early event is missed, and places the window while the page loads. Events
 * settle the promises in `#moments`, which `on` and `close` wait for. A failed load, a crash or a
 * departure from the launcher's page ends in `#reloadAfterFailure`, which opens the same address
 * again.
 */
import { stat } from 'node:fs/promises'
import type { Protocol } from 'devtools-protocol'
import { delay, withTimeLimit } from '../../shared/async/time-limit.ts'
import { errorText } from '../../shared/results.ts'
import { isTooLargeToShow } from '../image-size.ts'
import { type Browser, opensOffScreen, runsHeadless } from './browser.ts'
import { pageOrigin } from './browser-settings.ts'
import { errorIn, evaluate, isAnswering, plainValue } from './evaluation.ts'
import { click, dropFiles, press, type } from './input.ts'
import { PageChannel } from './page-channel.ts'
import { PageHealthCheck } from './page-health-check.ts'
import { answerPageRequests } from './page-requests.ts'
import { preparePage } from './prepare-page.ts'
import { SharedImages } from './shared-images.ts'
import type { SystemWindow } from './system-window.ts'
import type { ShellWindow, WindowOptions } from './types.ts'

type Moment = 'first-paint' | 'loaded' | 'closed'

/** The launcher's window: one page in one window of the browser. */
export class AppWindow implements ShellWindow {
  destroyed = false
  /**
   * Set together with `destroyed`: true when the page went away because the browser ended
   * abnormally, false after a normal close.
   */
  isLost = false
  /** Rejects when the browser can't be prepared for the launcher's page. */
  readonly prepared: Promise<unknown>
  readonly #browser: Browser
  readonly #system: SystemWindow
  readonly #options: WindowOptions
  readonly #log: (text: string) => void
  readonly #address: string
  readonly #channel: PageChannel
  readonly #images = new SharedImages()
  readonly #healthCheck: PageHealthCheck
  /**
   * Promises instead of an event emitter: each moment happens once, and a listener added
   * afterwards still runs. A reload doesn't repeat `first-paint` or `loaded`.
   */
  readonly #moments: Readonly<Record<Moment, PromiseWithResolvers<void>>> = {
    'first-paint': Promise.withResolvers(),
    loaded: Promise.withResolvers(),
    closed: Promise.withResolvers(),
  }
  /**
   * `show` waits for this, so that the window doesn't appear before the first attempt to place it
   * is over.
   */
  readonly #placed: Promise<void>
  /**
   * While true, `#setSizeAndPosition` leaves out the position, so the window stays where the
   * browser opened it.
   */
  #isOutOfSight = opensOffScreen
  /**
   * Zero lies so far back that the first failure never counts as frequent.
   */
  #lastReload = 0

  constructor(browser: Browser, system: SystemWindow, options: WindowOptions, log: (text: string) => void) {
    this.#browser = browser
    this.#system = system
    this.#options = options
    this.#log = log
    this.#address = new URL(options.page, `${pageOrigin}/`).href
    this.prepared = preparePage(browser.page)
    this.#channel = new PageChannel(browser.page, browser.pageId, this.prepared, options)
    this.#healthCheck = new PageHealthCheck(browser, log)
    this.#listen()
    // Requests wait for the preparation to end, whether it succeeds or not; its failure is
    // reported through `prepared`.
    answerPageRequests(browser.page, {
      prepared: this.prepared.catch(() => {}),
      topFrame: browser.pageId,
      address: this.#address,
      folder: options.pageFolder,
      icon: options.icon,
      contentPolicy: options.contentPolicy,
      channel: this.#channel,
      images: this.#images,
    })
    browser.page.sendAndForget('Emulation.setDefaultBackgroundColorOverride', {
      color: colorOf(options.backgroundColor),
    })
    this.#load()
    // A window that can't be placed is still usable, so the error is dropped; otherwise `show`
    // would reject too.
    this.#placed = this.#setSizeAndPosition().catch(() => {})
  }

  on(event: Moment, listener: () => void): void {
    // Runs the listener at most once, and never synchronously, even if the moment has already
    // passed.
    this.#moments[event].promise.then(listener)
  }

  post(text: string): boolean {
    return this.#channel.post(text)
  }

  async show(): Promise<void> {
    await this.#placed
    const { bounds } = await this.#windowBounds()
    // The browser refuses a new size or position for a minimised window, so it must be back to
    // normal before the next step.
    if (bounds.windowState === 'minimized') await this.#setBounds({ windowState: 'normal' })
    if (this.#isOutOfSight) {
      // Must change before the call, which reads it to decide whether to send the position.
      this.#isOutOfSight = false
      await this.#setSizeAndPosition()
    }
    await this.#browser.page.send('Page.bringToFront')
  }

  async focus(): Promise<void> {
    await this.#system.bringToFront()
    await this.#browser.page.send('Page.bringToFront')
  }

  async focusContent(): Promise<void> {
    await this.#browser.page.send('Page.bringToFront')
    // `userGesture` makes the browser treat the call as if the user had caused it, since pages may
    // not take the focus on their own.
    this.#browser.page.sendAndForget('Runtime.evaluate', { expression: 'window.focus()', userGesture: true })
  }

  /** True when the page has the focus. False when it doesn't answer within a second. */
  async isFocused(): Promise<boolean> {
    const answer = this.evaluate('document.hasFocus()')
    // A timeout and a failed evaluation both count as not focused, so the caller never has to
    // handle a rejection.
    return withTimeLimit(answer, { milliseconds: 1000, error: () => new Error('The page is busy') }).then(
      focused => focused === true,
      () => false,
    )
  }

  setTopmost(topmost: boolean): Promise<void> {
    return this.#system.setTopmost(topmost)
  }

  setFlashing(flashing: boolean): Promise<void> {
    return this.#system.setFlashing(flashing)
  }

  watchForHangs(): void {
    this.#healthCheck.start()
  }

  endIfHanging(): Promise<void> {
    return this.#healthCheck.endIfHanging()
  }

  async close(): Promise<void> {
    // Resolves to `true`, which lets the race below tell a closed page from a second that has
    // passed.
    const closed = this.#moments.closed.promise.then(() => true)
    // A page that answers may have megabytes to save before it closes
    const maxTries = (await isAnswering(this.#browser.page, 2000)) ? 30 : 3
    // A page that is still loading can miss the request
    for (let tries = 1; tries <= maxTries; tries++) {
      this.#browser.page.sendAndForget('Page.close')
      if (await Promise.race([closed, delay(1000)])) return
    }
    this.#log('The page hangs; closing the window without it')
    await this.#browser.end()
  }

  imageAddress(path: string): string {
    return this.#images.addressOf(path)
  }

  /** Returns an address under which the page can open a file. The file's content doesn't pass through this process. */
  async shareFile(path: string): Promise<string> {
    if (!(await stat(path)).isFile()) throw new Error(`Not a file: ${path}`)
    if (await isTooLargeToShow(path)) throw new Error(`The picture has too many pixels: ${path}`)
    const { page } = this.#browser
    // An `input` that is never added to the page serves as a carrier: the protocol can put a file
    // into it by path, which the page's own script can't do.
    const { result } = await page.send('Runtime.evaluate', {
      expression: `Object.assign(document.createElement('input'), { type: 'file' })`,
    })
    const objectId = result.objectId ?? ''
    await page.send('DOM.setFileInputFiles', { files: [path], objectId })
    const shared = await page.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: 'function () { return URL.createObjectURL(this.files[0]) }',
      returnByValue: true,
    })
    // Lets go of the `input` alone. The address stays valid, because it refers to the file and not
    // to the element.
    page.sendAndForget('Runtime.releaseObject', { objectId })
    return plainValue(shared)
  }

  async chosenFilePath(selector: string): Promise<string> {
    const { page } = this.#browser
    // `JSON.stringify` turns the selector into a quoted script string, so quotes in it can't end
    // the expression early. A missing element or an empty choice gives `undefined`, which has no
    // `objectId` and leads to an empty path.
    const { result } = await page.send('Runtime.evaluate', {
      expression: `document.querySelector(${JSON.stringify(selector)})?.files?.[0]`,
    })
    const { objectId } = result
    if (!objectId) return ''
    const { path } = await page.send('DOM.getFileInfo', { objectId })
    page.sendAndForget('Runtime.releaseObject', { objectId })
    return path
  }

  evaluate(expression: string): Promise<unknown> {
    return evaluate(this.#browser.page, expression)
  }

  async screenshot(): Promise<Uint8Array> {
    const { data } = await this.#browser.page.send('Page.captureScreenshot', { format: 'png' })
    return Buffer.from(data, 'base64')
  }

  click(x: number, y: number, times?: number, msBetween?: number): Promise<void> {
    return click(this.#browser.page, x, y, times, msBetween)
  }

  dropFiles(x: number, y: number, files: readonly string[]): Promise<void> {
    return dropFiles(this.#browser.page, x, y, files)
  }

  type(text: string): Promise<void> {
    return type(this.#browser.page, text)
  }

  press(keys: string): Promise<void> {
    return press(this.#browser.page, keys)
  }

  async slowDown(times: number): Promise<void> {
    await this.#browser.page.send('Emulation.setCPUThrottlingRate', { rate: times })
  }

  async #load(): Promise<void> {
    const navigation = this.#browser.page.send('Page.navigate', { url: this.#address })
    // The browser reports a page that it can't load in its answer, and that leads to another try.
    // A rejected command becomes `undefined` here and leads to none.
    const { errorText } = await navigation.catch(() => ({ errorText: undefined }))
    if (errorText) await this.#reloadAfterFailure(`The page did not load (${errorText})`)
  }

  #listen(): void {
    const { page, pageId, pageClosed } = this.#browser
    // Identifies the launcher's current document. Empty until its first navigation, so a blank
    // page at the start isn't taken for a departure.
    let loaderId = ''
    page.on('Page.frameNavigated', ({ frame }) => {
      // Frames inside the page navigate too, but say nothing about the window.
      if (frame.id !== pageId) return
      const isOurs = new URL(frame.url).origin === pageOrigin
      // For example, a file dropped on the window is opened without asking `answerPageRequests`
      if (loaderId && !isOurs) this.#reloadAfterFailure('The window left its page')
      if (!isOurs) return
      loaderId = frame.loaderId
    })
    page.on('Page.lifecycleEvent', event => {
      // Late events of a previous document must not settle the moments or clear the history.
      if (event.loaderId !== loaderId) return
      if (event.name === 'firstPaint') this.#moments['first-paint'].resolve()
      if (event.name !== 'load') return
      // Clear the history, since some mice have a button for going back. Before `load`, the browser may still add this
      // page to it.
      page.sendAndForget('Page.resetNavigationHistory')
      page.sendAndForget('Runtime.evaluate', {
        expression: `document.title ||= ${JSON.stringify(this.#options.title)}`,
      })
      this.#moments.loaded.resolve()
    })
    page.on('Inspector.targetCrashed', () => this.#reloadAfterFailure('The page crashed'))
    page.on('Runtime.exceptionThrown', ({ exceptionDetails }) => this.#log(`Page: ${errorIn(exceptionDetails)}`))
    // Accepting `beforeunload` lets the page close or reload; other dialogs are dismissed. With a
    // visible window, the user answers.
    page.on('Page.javascriptDialogOpening', ({ type }) => {
      // Nobody can see or answer a dialog of a headless browser
      if (runsHeadless()) page.sendAndForget('Page.handleJavaScriptDialog', { accept: type === 'beforeunload' })
    })
    // The flags change before `closed` resolves, so its listeners already see the final state.
    // Ending the browser comes last and also covers a page that closed by itself.
    pageClosed.then(end => {
      this.destroyed = true
      this.isLost = end === 'lost'
      this.#channel.leave()
      this.#moments.closed.resolve()
      this.#browser.end()
    })
  }

  /**
   * Loads the page again after a failure. Waits a second if failures are frequent, so that they don't keep the computer
   * busy.
   */
  async #reloadAfterFailure(reason: string): Promise<void> {
    this.#log(`${reason}; loading it again`)
    this.#healthCheck.stop()
    this.#channel.leave()
    // Failures at 10.0 and 11.5 seconds are 1500 ms apart, so the second one waits before it
    // loads; one at 14 seconds would load at once.
    const isFrequent = Date.now() - this.#lastReload < 2000
    this.#lastReload = Date.now()
    if (isFrequent) await delay(1000)
    this.#load()
  }

  /** Sets the window's size and centres it on the screen. */
  async #setSizeAndPosition(): Promise<void> {
    // older browsers can't list the screens
    const known = await this.#browser.page.send('Emulation.getScreenInfos').catch(() => null)
    // Prefers the primary screen, then the first one listed. Without a list it is `undefined`, and
    // `centredBounds` uses a fixed position.
    const screen = known?.screenInfos.find(info => info.isPrimary) ?? known?.screenInfos[0]
    const { left, top, width, height } = centredBounds(this.#options, screen)
    await this.#setBounds(this.#isOutOfSight ? { width, height } : { left, top, width, height })
    await this.#system
      .presentAsLauncher()
      .catch(error => this.#log(`No taskbar button of its own: ${errorText(error)}`))
  }

  #windowBounds(): Promise<Protocol.Browser.GetWindowForTargetResponse> {
    return this.#browser.session.send('Browser.getWindowForTarget', { targetId: this.#browser.pageId })
  }

  async #setBounds(bounds: Protocol.Browser.Bounds): Promise<void> {
    // The window's number is looked up for each change rather than stored.
    const { windowId } = await this.#windowBounds()
    await this.#browser.session.send('Browser.setWindowBounds', { windowId, bounds })
  }
}

interface Size {
  readonly width: number
  readonly height: number
}

/**
 * Shrinks the window to the space that the taskbar leaves, then halves the rest. For example, 1200
 * × 800 in an available area of 1920 × 1040 that starts at 0, 0 gives left 360 and top 120. A
 * screen left of the primary one has a negative `availLeft`, which the sum keeps.
 */
function centredBounds({ width, height }: Size, screen: Protocol.Emulation.ScreenInfo | undefined) {
  if (!screen) return { left: 40, top: 40, width, height }
  // Headless windows keep the requested size, even if it exceeds the reported screen.
  if (runsHeadless()) return { left: 0, top: 0, width, height }
  const fitting = { width: Math.min(width, screen.availWidth), height: Math.min(height, screen.availHeight) }
  return {
    left: screen.availLeft + Math.round((screen.availWidth - fitting.width) / 2),
    top: screen.availTop + Math.round((screen.availHeight - fitting.height) / 2),
    ...fitting,
  }
}

/** Converts a colour such as `#0F172A`. */
function colorOf(text: string): Protocol.DOM.RGBA {
  // Needs six digits after the `#`. `#0F172A` becomes 0x0F172A, and the shifts cut out 0x0F, 0x17
  // and 0x2A: red 15, green 23, blue 42.
  const value = Number.parseInt(text.slice(1), 16)
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 }
}
