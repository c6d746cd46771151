/*
 * Scrolls the items tab from top to bottom inside the page and reports the longest time between
 * two frames. The pictures are copied before VTube Studio starts, and the tab is opened and filled
 * before the first scroll. The floor is the constant length of a frame.
 */
import { copyFileSync } from 'node:fs'
import path from 'node:path'
import { startLauncher, startSimulatedVts } from '../../../e2e/launcher.ts'
import { type Comparison, measureInTurns } from './comparison.ts'

const frameMs = 1000 / 60

/** Measures scrolling through 1,000 items, whose images load when they come into view. */
export async function measureItems(): Promise<readonly Comparison[]> {
  const vts = await startSimulatedVts({ running: false })
  const pictures = ['bread', 'fan', 'guitar', 'mic', 'mug'].map(name => path.join(vts.folders.items, `${name}.png`))
  for (let index = 0; index < 1000; index += 1) {
    copyFileSync(pictures[index % pictures.length] ?? '', path.join(vts.folders.items, `prop ${index}.png`))
  }
  await vts.start()
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  await launcher.evaluate(openItems)
  const scroll = async () => Number(await launcher.evaluate(scrollThrough))
  const longestFrame = await measureInTurns(3, scroll, async () => frameMs)
  await launcher.close()
  await vts.stop()
  // The limit is 16.7 + 33 = 49.7 ms, just under three frames at 60 Hz.
  return [{ what: 'longest frame, scrolling 1,000 items', unit: 'ms', ...longestFrame, aim: { more: 33 } }]
}

const openItems = `(async () => {
  controlPanelPage.currentTab = 'items'
  await controlPanelPage.enterControlPanel()
  await controlPanelPage.getTab('items')._fetchItems()
})()`

/**
 * Moves 150 pixels per frame and compares the times of successive frames: 100, 117 and 167 give a
 * longest of 50. The first frame only sets the start. Stops within a pixel of the end, since
 * scroll positions can be fractions and might never reach it exactly.
 */
const scrollThrough = `(async () => {
  const list = document.querySelector('#cp-content')
  list.scrollTop = 0
  let [last, longest] = [await new Promise(requestAnimationFrame), 0]
  while (list.scrollTop + list.clientHeight < list.scrollHeight - 1) {
    list.scrollTop += 150
    const now = await new Promise(requestAnimationFrame)
    longest = Math.max(longest, now - last)
    last = now
  }
  return longest
})()`
