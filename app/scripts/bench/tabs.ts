import { userOf } from '../../../e2e/launcher.ts'
import { startWithCollection } from './collection.ts'
import { type Comparison, median } from './comparison.ts'

const frameMs = 1000 / 60

/** Pages and tabs to open. Each tab is opened from a nearly empty one. */
const targets = {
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
  /** Milliseconds from the click until the first visible reaction. */
  readonly sign: number
  /** Longest time in milliseconds for which the page was blocked, so that no step of a workflow could be played. */
  readonly standstill: number
}

/**
 * Measures with a big collection how long tabs take to open: at full speed, and at a quarter of it, as beside a game.
 * Also measures for how long they block the page while a workflow plays.
 */
export async function measureTabs(): Promise<readonly Comparison[]> {
  const { launcher, vts } = await startWithCollection()
  await launcher.evaluate(clock)
  const openAll = async () => {
    const openings: Record<string, Opening> = {}
    for (const [name, open] of Object.entries(targets)) openings[name] = (await launcher.evaluate(open)) as Opening
    return openings
  }
  const measure = async (slowness: number) => {
    await userOf(launcher).slowDown(slowness)
    return [await openAll(), await openAll(), await openAll()]
  }
  // Ignore the first opening, in which the browser compiles the tab's code
  await openAll()
  const [fullSpeed, slow] = [await measure(1), await measure(4)]
  await launcher.evaluate(playLongShow)
  const duringShow = await measure(1)
  await launcher.close()
  await vts.stop()
  return Object.keys(targets).flatMap(name => {
    const typical = (openings: typeof fullSpeed, part: keyof Opening) =>
      median(openings.map(all => all[name]?.[part] ?? Number.NaN))
    return [
      { what: `${name}: first sign`, measured: typical(fullSpeed, 'sign'), ...upTo(100) },
      { what: `${name}: standstill of a show`, measured: typical(duringShow, 'standstill'), ...upTo(50) },
      { what: `${name}: first sign, 1/4 speed`, measured: typical(slow, 'sign'), ...upTo(400) },
    ]
  })
}

function upTo(milliseconds: number) {
  return { unit: 'ms', floor: frameMs, aim: { more: Math.floor(milliseconds - frameMs) } } as const
}

/** Script for the page. The only step of the workflow comes after an hour. */
const playLongShow = `(async () => {
  const tab = controlPanelPage.getTab('workflow')
  const [{ hotkeyID: targetId }] = controlPanelPage.hotkeys
  const { id } = tab.store.createScript('Long show')
  const step = { type: 'expression', moduleId: 'expressions', targetId, startMs: 3_600_000 }
  tab.store.updateScript(id, { steps: [step] })
  void tab._runScript()
  while (!tab._workflowRunning) await new Promise(resolve => setTimeout(resolve, 50))
})()`

/** Script for the page. Measures with timers, which workflows use for their steps, too. */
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
