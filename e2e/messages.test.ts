import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { makeSampleModels } from '../simulators/models/index.ts'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'

/** Whatever the launcher has to say, every key, button and cross gets its own click. */

interface Screen {
  readonly name: string
  /** What is clicked on the way there, one after the other. */
  readonly clicks?: readonly string[]
  readonly open?: string
  /** Stands there when the screen does. */
  readonly shows: string
}

const pageOf = (name: string, shows: string): Screen => ({ name, clicks: [`[data-page="${name}"]`], shows })
const tabOf = (name: string): Screen => ({
  name: `tab ${name}`,
  clicks: [`[data-cp-tab="${name}"]`],
  shows: `#cp-content[data-active-tab="${name}"] > *`,
})

const guide = '.douyin-uid-tutorial-trigger'
const enlarge = '#douyin-uid-tutorial-image'
const cover = '.live-preset-card:not(.is-busy) button.live-preset-cover'
const tabs = ['expressions', 'models', 'modelStyles', 'items', 'postfx', 'backgrounds', 'cameras', 'livePresets']

const screens: Readonly<Record<'global' | 'cn', readonly Screen[]>> = {
  global: [
    pageOf('models', '.model-card'),
    pageOf('live-presets', cover),
    { name: 'preset', clicks: [cover], shows: '.live-preset-detail' },
    { name: 'picture alone', clicks: [cover, 'button.live-preset-detail-media'], shows: '.live-preset-viewer' },
    pageOf('tutorial', '#page-tutorial .btn'),
    pageOf('global-shop', 'lazy-webview'),
    pageOf('settings', '.setting-row'),
    { name: 'panel', open: 'controlPanelPage.enterControlPanel()', shows: '.cp-model .badge-live' },
    ...[...tabs, 'workflow', 'settings'].map(tabOf),
    { name: 'long wait', open: `showLoading('Packing files... 42%', hideLoading)`, shows: '.loading-overlay .btn' },
  ],
  cn: [
    pageOf('models', '.model-card'),
    pageOf('store', '[data-product-id]'),
    { name: 'order', open: 'shopPage.showPurchaseModal(shopPage.products[0])', shows: '#order-form' },
    pageOf('artwork', 'lazy-webview'),
    pageOf('free-models', '#free-model-list .btn-launch'),
    pageOf('douyin', '#btn-apply-auth'),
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

const patiently = { timeout: 60_000, interval: 100 }

let services: SimulatedServices
let vts: SimulatedVts
let launcher: Launcher | undefined

beforeAll(async () => {
  services = await startServices()
  // The page is built with their addresses
  vi.stubEnv('LAUNCHER_ADDRESSES', services.environment.LAUNCHER_ADDRESSES)
  vts = await startSimulatedVts()
  await makeSampleModels(vts.folder)
}, 60_000)
afterEach(async () => {
  await launcher?.close()
  launcher = undefined
}, 30_000)
afterAll(() => Promise.all([services.stop(), vts.stop()]))

// The walk through the global edition is long: MESSAGES_EVERYWHERE=1 adds it
test.each(process.env.MESSAGES_EVERYWHERE ? (['global', 'cn'] as const) : (['cn'] as const))(
  'no message lies over anything that can be clicked, in the %s edition',
  async edition => {
    const flags = `${services.environment.LAUNCHER_BROWSER_FLAGS} --screen-info={1600x1000}`
    const env = { ...services.environment, LAUNCHER_BROWSER_FLAGS: flags }
    launcher = await startLauncher({ edition, vtsRoot: vts.folder, env })
    const { evaluate } = launcher
    const user = userOf(launcher)
    const sees = (selector: string) => vi.waitUntil(() => evaluate(isThere(selector)), patiently)
    for (const size of ['1000, 700', '1440, 960']) {
      await evaluate(`resizeTo(${size})`)
      await vi.waitUntil(() => evaluate(`[innerWidth, innerHeight].join(', ') === '${size}'`), patiently)
      for (const { name, clicks = [], open = '', shows } of screens[edition]) {
        if (open) await evaluate(`void ${open}`)
        for (const selector of clicks) {
          await sees(selector)
          await user.clickOn(selector)
        }
        await sees(shows)
        await evaluate(threeLongMessages)
        expect(await evaluate(whatLiesUnderMessages), `${name} at ${size}`).toEqual([])
        await evaluate('hideLoading()')
        while (await evaluate(`document.querySelector('dialog[open]') !== null`)) {
          await user.press('Escape')
          await evaluate(`document.querySelector('[data-close-live-preset]')?.click()`)
        }
      }
      await evaluate('controlPanelPage.exitControlPanel()')
    }
  },
  300_000,
)

/** Not yet, while it still moves. */
const isThere = (selector: string) => `(async element => {
  await Promise.all(document.getAnimations().filter(({ effect }) => effect.getTiming().iterations === 1).map(({ finished }) => finished.catch(() => {})))
  return element?.checkVisibility() === true
})(document.querySelector('${selector}'))`

const threeLongMessages = `(() => {
  for (const toast of document.querySelectorAll('.toast')) toast.remove()
  for (const show of [showError, showWarning, showSuccess]) show('One that has a lot to say, and says it. '.repeat(8))
})()`

/** Looks through the messages at each place that one of them takes. */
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
