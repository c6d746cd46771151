import { userOf } from '../../../e2e/launcher.ts'
import { startWithCollection } from './collection.ts'
import { type Comparison, median } from './comparison.ts'

const frame = 1000 / 60

/** What a click opens. Tabs come after one with little in it. */
const doors = {
  ...Object.fromEntries(
    ['items', 'backgrounds', 'expressions', 'cameras', 'postfx', 'models', 'workflow', 'livePresets'].map(tab => [
      tab,
      `openTab('settings', '${tab}')`,
    ]),
  ),
  'all items again': `openTab('items', 'items', '[data-item-filter=scene]', '[data-item-filter=all]')`,
  'name of an item': `openDialog('[data-cp-action=edit-item-alias]')`,
  'what to export': `openDialog('[data-cp-action=export-share-select]')`,
}

interface Opening {
  /** From the click to the first picture that shows what came of it. */
  readonly sign: number
  /** The longest time for which no step of a show could have been played. */
  readonly standstill: number
}

/**
 * What a user with a big collection waits for, and how long a show stands still meanwhile: at full speed, and as on a
 * computer that a game leaves a quarter of its speed.
 */
export async function measureTabs(): Promise<readonly Comparison[]> {
  const { launcher, vts } = await startWithCollection()
  await launcher.evaluate(clock)
  const openAll = async () => {
    const openings: Record<string, Opening> = {}
    for (const [name, open] of Object.entries(doors)) openings[name] = (await launcher.evaluate(open)) as Opening
    return openings
  }
  const measure = async (slowness: number) => {
    await userOf(launcher).slowDown(slowness)
    return [await openAll(), await openAll(), await openAll()]
  }
  // whoever opens a tab for the first time waits for the browser to read its code
  await openAll()
  const [usual, slow] = [await measure(1), await measure(4)]
  await launcher.close()
  await vts.stop()
  return Object.keys(doors).flatMap(name => {
    const typical = (openings: typeof usual, part: keyof Opening) =>
      median(openings.map(all => all[name]?.[part] ?? Number.NaN))
    return [
      { what: `${name}: first sign`, measured: typical(usual, 'sign'), ...upTo(100) },
      { what: `${name}: standstill of a show`, measured: typical(usual, 'standstill'), ...upTo(50) },
      { what: `${name}: first sign, 1/4 speed`, measured: typical(slow, 'sign'), ...upTo(400) },
    ]
  })
}

function upTo(milliseconds: number) {
  return { unit: 'ms', floor: frame, aim: { more: Math.floor(milliseconds - frame) } } as const
}

/** Runs in the page. A show plays its steps by timers, too. */
const clock = `(() => {
  const pause = milliseconds => new Promise(resolve => setTimeout(resolve, milliseconds))
  const find = selector => document.querySelector(selector) ?? document.body
  const measure = async click => {
    let [last, standstill] = [performance.now(), 0]
    const tick = () => {
      standstill = Math.max(standstill, performance.now() - last)
      last = performance.now()
    }
    const ticking = setInterval(tick, 4)
    const began = performance.now()
    click()
    await new Promise(requestAnimationFrame)
    await pause(0)
    const sign = performance.now() - began
    await pause(1000)
    tick()
    clearInterval(ticking)
    return { sign, standstill }
  }
  window.openTab = async (before, tab, ...clicks) => {
    const last = clicks.pop() ?? '[data-cp-tab=' + tab + ']'
    find('[data-cp-tab=' + before + ']').click()
    await pause(500)
    for (const selector of clicks) find(selector).click()
    await pause(500)
    return measure(() => find(last).click())
  }
  window.openDialog = async button => {
    find('[data-cp-tab=items]').click()
    await pause(1000)
    const opening = await measure(() => find(button).click())
    find('dialog .cancel').click()
    await pause(300)
    return opening
  }
})()`
