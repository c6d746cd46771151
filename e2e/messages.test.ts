/*
 * Walks through the screens of both editions, puts long messages on each and looks for clickable
 * elements beneath them at two window sizes. `screens` tells how to reach a screen and how to see
 * that it is open. One launcher serves a whole edition, so the dialogs of a screen have to be
 * closed before the next one begins. The longer scripts at the end are text that runs in the page,
 * not in the test.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { makeSampleModels } from '../simulators/models/index.ts'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'

/** Checks that no message covers a button while the user needs it. */

interface Screen {
  /**
   * Labels the screen in the message of a failed expectation.
   */
  readonly name: string
  /** Selectors that are clicked one after the other to reach the screen. */
  readonly clicks?: readonly string[]
  /**
   * Expression that is run in the page before the clicks. It has to be a single one, since the
   * `void` put in front of it would cover just the first part of a comma list.
   */
  readonly open?: string
  /** Selector of an element that exists as soon as the screen is open. */
  readonly shows: string
}

const screenOfPage = (name: string, shows: string): Screen => ({ name, clicks: [`[data-page="${name}"]`], shows })
/**
 * Asks for a child of the content as well, so a tab that is active but still empty doesn't count
 * as open.
 */
const tabOf = (name: string): Screen => ({
  name: `tab ${name}`,
  clicks: [`[data-cp-tab="${name}"]`],
  shows: `#cp-content[data-active-tab="${name}"] > *`,
})

const guide = '.douyin-uid-tutorial-trigger'
const enlarge = '#douyin-uid-tutorial-image'
/**
 * Leaves out cards that are busy.
 */
const cover = '.live-preset-card:not(.is-busy) button.live-preset-cover'
const tabs = ['expressions', 'models', 'modelStyles', 'items', 'postfx', 'backgrounds', 'cameras', 'livePresets']

/**
 * The order matters, because a screen starts where the one before it ended. The preset needs the
 * page of live presets, and the tabs need the panel. Dialogs are closed in between, so the letter,
 * the guide and the picture each begin again with `#btn-apply-auth`.
 */
const screens: Readonly<Record<'global' | 'cn', readonly Screen[]>> = {
  global: [
    screenOfPage('models', '.model-card'),
    screenOfPage('tutorial', '#page-tutorial .btn'),
    screenOfPage('global-shop', 'lazy-webview'),
    screenOfPage('settings', '.setting-row'),
    // The first presets have been downloaded by now
    screenOfPage('live-presets', cover),
    { name: 'preset', clicks: [cover], shows: '.live-preset-detail' },
    { name: 'picture alone', clicks: [cover, 'button.live-preset-detail-media'], shows: '.live-preset-viewer' },
    { name: 'panel', open: 'controlPanelPage.enterControlPanel()', shows: '.cp-model .badge-live' },
    ...[...tabs, 'workflow', 'settings'].map(tabOf),
    { name: 'long wait', open: `showLoading('Packing files... 42%', hideLoading)`, shows: '.loading-overlay .btn' },
  ],
  cn: [
    screenOfPage('models', '.model-card'),
    screenOfPage('store', '[data-product-id]'),
    { name: 'order', open: 'shopPage.showPurchaseModal(shopPage.products[0])', shows: '#order-form' },
    screenOfPage('artwork', 'lazy-webview'),
    screenOfPage('free-models', '#free-model-list .btn-launch'),
    screenOfPage('douyin', '#btn-apply-auth'),
    { name: 'letter', clicks: ['#btn-apply-auth'], shows: '#dialog-field-order_id' },
    { name: 'guide', clicks: ['#btn-apply-auth', guide], shows: '#douyin-uid-tutorial-image' },
    {
      name: 'picture alone',
      clicks: ['#btn-apply-auth', guide, enlarge],
      shows: '#douyin-uid-tutorial-fullscreen-image',
    },
    { name: 'account', open: 'accountPage.open()', shows: '#account-mail' },
  ],
}

let services: SimulatedServices
let vts: SimulatedVts
let launcher: Launcher | undefined

beforeAll(async () => {
  services = await startServices()
  // The page is built with the addresses of the services
  vi.stubEnv('LAUNCHER_ADDRESSES', services.environment.LAUNCHER_ADDRESSES)
  vts = await startSimulatedVts()
  await makeSampleModels(vts.folder)
})
// Each edition gets a launcher of its own. Clearing the variable keeps a test that fails before
// its launch from closing the previous launcher again.
afterEach(async () => {
  await launcher?.close()
  launcher = undefined
})
afterAll(() => Promise.all([services.stop(), vts.stop()]))

test.each(['global', 'cn'] as const)(
  'no message lies over anything that can be clicked, in the %s edition',
  async edition => {
    // Turn animations off, so that the test needn't wait for them
    const flags = [
      services.environment.LAUNCHER_BROWSER_FLAGS,
      '--screen-info={1600x1000}',
      '--force-prefers-reduced-motion',
    ]
    // The flags of the services are kept and extended. The screen of 1600x1000 has room for the
    // larger window of 1440x960.
    const env = { ...services.environment, LAUNCHER_BROWSER_FLAGS: flags.join(' ') }
    launcher = await startLauncher({ edition, vtsRoot: vts.folder, env })
    const { evaluate } = launcher
    const user = userOf(launcher)
    // Tries again every 30 ms for up to a minute. The expression is also the message, so a timeout
    // tells what never became true.
    const becomesTrue = (expression: string) =>
      expect.poll(() => evaluate(expression), { timeout: 60_000, interval: 30, message: expression }).toBe(true)
    // Reversed in place for each screen: the first is seen at 1440x960 and then 1000x700, the
    // second at 1000x700 and then 1440x960. The text serves both as arguments of `resizeTo` and
    // for the comparison with the inner size.
    const sizes = ['1000, 700', '1440, 960']
    for (const { name, clicks = [], open = '', shows } of screens[edition]) {
      if (open) await evaluate(`void ${open}`)
      for (const selector of clicks) await user.clickOn(selector)
      // A missing element gives undefined, which isn't true, so the polling goes on. The selector
      // stands in single quotes and must not contain any itself.
      await becomesTrue(`document.querySelector('${shows}')?.checkVisibility({ visibilityProperty: true })`)
      await evaluate(threeLongMessages)
      // The next screen begins with the current window size
      for (const size of sizes.reverse()) {
        await evaluate(`resizeTo(${size})`)
        await becomesTrue(`[innerWidth, innerHeight].join(', ') === '${size}'`)
        // Probes points 6 pixels apart, so a message of 300x60 gives 50 x 10 = 500 of them. The
        // messages stop taking pointer events first, or they would find themselves. Unless exactly
        // two are in sight, a sentence about their number comes back, which fails the test too.
        expect(await evaluate(whatLiesUnderMessages), `${name} at ${size}`).toEqual([])
      }
      await evaluate('hideLoading()')
      // Each poll presses Escape once more, until no dialog is left in the page.
      await becomesTrue(closesDialogs)
    }
  },
)

/** Closes one dialog at a time, since a dialog that is still fading out would be taken for the next one. */
const closesDialogs = `(() => {
  dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  document.querySelector('[data-close-live-preset]')?.click()
  return document.querySelector('dialog') === null
})()`

/**
 * Clears old messages first, so the count starts afresh. The sentence has 40 characters, which
 * makes 320 per message.
 */
const threeLongMessages = `(() => {
  ${forgetMessages}
  for (const show of [showError, showWarning, showSuccess]) show('One that has a lot to say, and says it. '.repeat(8))
})()`

/** Returns the elements that a message covers, for each position that a message can have. */
const whatLiesUnderMessages = `(() => {
  const clickable = 'button, a, input, select, textarea, summary, label, [tabindex="0"], [draggable="true"], lazy-webview'
  const toasts = [...document.querySelectorAll('.toast')]
  const places = toasts.map(toast => toast.getBoundingClientRect()).filter(({ height }) => height > 0)
  for (const toast of toasts) toast.style.pointerEvents = 'none'
  const found = places.flatMap(({ left, right, top, bottom }) => {
    const points = []
    for (let x = left; x < right; x += 6) for (let y = top; y < bottom; y += 6) points.push([x, y])
    return points.flatMap(([x, y]) => document.elementFromPoint(x, y)?.closest(clickable)?.outerHTML.slice(0, 120) ?? [])
  })
  return places.length === 2 ? [...new Set(found)] : ['there are ' + places.length + ' messages in sight']
})()`
