import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { startLauncher, startSimulatedVts } from '../../../e2e/launcher.ts'
import { tune } from '../../../simulators/services/live-presets/tune.ts'
import { type Comparison, quantile } from './comparison.ts'

/** 500 steps on 20 lanes, with music, while the user clicks and scrolls; beside as many timers of the browser itself. */
export async function measureWorkflow(): Promise<readonly Comparison[]> {
  const vts = await startSimulatedVts()
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  const music = path.join(vts.folder, 'music.wav')
  writeFileSync(music, tune('c4 e4 g4 c5 '.repeat(12), 120))
  const play = `(${playShow})(${JSON.stringify(pathToFileURL(music).href)})`
  const { steps, timers } = (await launcher.evaluate(play)) as Lateness
  await launcher.close()
  await vts.stop()
  const what = 'workflow step against its time, slowest of 100'
  return [{ what, unit: 'ms', measured: quantile(steps, 0.99), floor: quantile(timers, 0.99), aim: { more: 5 } }]
}

/** In milliseconds. */
interface Lateness {
  readonly steps: readonly number[]
  readonly timers: readonly number[]
}

/** Runs in the page. */
const playShow = `async musicAddress => {
  controlPanelPage.currentTab = 'workflow'
  await controlPanelPage.enterControlPanel()
  while (controlPanelPage.hotkeys.length === 0) await new Promise(resolve => setTimeout(resolve, 50))
  const keys = controlPanelPage.hotkeys.filter(({ type }) => type === 'ToggleExpression')

  const tab = controlPanelPage.getTab('workflow')
  const script = tab.store.createScript('Show')
  const steps = Array.from({ length: 500 }, (_, index) => ({
    type: 'expression',
    moduleId: 'expressions',
    targetId: keys[index % keys.length].hotkeyID,
    laneId: 'track_' + ((index % 20) + 1),
    startMs: 500 + 200 * Math.floor(index / 5),
  }))
  tab.store.updateScript(script.id, { steps, audios: [{ url: musicAddress }] })
  tab._renderWithScroll()

  const late = { steps: [], timers: [] }
  const trigger = apiService.cpTriggerHotkey
  apiService.cpTriggerHotkey = function (id) {
    late.steps.push(tab._run.playheadMs - steps[late.steps.length].startMs)
    return trigger.call(this, id)
  }
  const begin = performance.now()
  for (const { startMs } of steps) {
    setTimeout(() => late.timers.push(performance.now() - begin - startMs), startMs)
  }
  const use = setInterval(() => {
    const clips = document.querySelectorAll('.cp-wf-timeline-clip')
    clips[Math.floor(Math.random() * clips.length)]?.click()
    document.querySelector('#cp-wf-step-list')?.scrollBy(40, 0)
  }, 150)
  await tab._runScript()
  clearInterval(use)
  return late
}`
