/*
 * Builds a large workflow in the launcher's page, then drags a clip, zooms the timeline and plays
 * the workflow while a timer clicks and scrolls. On Linux it plays once more to compare CPU time
 * with a bare browser. The page scripts share globals such as `tab`, `turn` and `fire`, so the
 * script that builds the workflow must run first, and dragging must come before zooming.
 */
import { writeFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { type Launcher, startLauncher, startSimulatedVts, userOf } from '../../../e2e/launcher.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { tune } from '../../../simulators/services/live-presets/tune.ts'
import { openBareBrowser } from './bare-browser.ts'
import { type Comparison, measureInTurns, quantile } from './comparison.ts'
import { cpuTimeOf } from './process-tree.ts'
import { timeOfDrawing } from './time-of-drawing.ts'

const frameMs = 1000 / 60

/**
 * Measures a workflow of 500 steps on 20 lanes, with music: how fast the timeline reacts to the pointer, and how
 * punctual the steps are while the user clicks and scrolls, compared with plain browser timers.
 */
export async function measureWorkflow(): Promise<readonly Comparison[]> {
  const vts = await startSimulatedVts()
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  const music = path.join(vts.folder, 'music.wav')
  writeFileSync(music, tune('c4 e4 g4 c5 '.repeat(12), 120))
  // Five steps start together every 200 ms from 500 ms on, so the last of the 500 starts at 500 +
  // 200 * 99 = 20,300 ms.
  await launcher.evaluate(`(${makeShow})(${JSON.stringify(pathToFileURL(music).href)})`)
  // The floor is a fixed frame time instead of a second measurement. The measured time includes
  // the layout that the change causes, because `timeOfDrawing` asks for the size of the body, but
  // not the painting.
  const drawing = (change: string) =>
    measureInTurns(
      50,
      async () => Number(await launcher.evaluate(`timeOfDrawing(${change})`)),
      async () => frameMs,
    )
  const drag = await drawing(dragClip)
  const zoom = await drawing(zoomIn)
  // Resolves only when the workflow has ended, so this takes more than 20 seconds.
  const { steps, timers } = (await launcher.evaluate(playShow)) as Lateness
  // The CPU times are read from `/proc`, which only Linux offers in this form.
  const work = process.platform === 'linux' ? [await workOfPlaying(launcher)] : []
  await launcher.close()
  await vts.stop()
  const lateness = { measured: quantile(steps, 0.99), floor: quantile(timers, 0.99) }
  return [
    { what: 'clip dragged on among 500', unit: 'ms', ...drag, aim: { times: 1 } },
    { what: 'timeline of 500 clips at another scale', unit: 'ms', ...zoom, aim: { times: 1 } },
    { what: 'workflow step against its time, slowest of 100', unit: 'ms', ...lateness, aim: { more: 5 } },
    ...work,
  ]
}

/**
 * Measures the CPU time per second of a playing timeline. The floor is the same workflow in a hidden tab, plus a bare
 * page with the same movement.
 */
async function workOfPlaying(launcher: Launcher): Promise<Comparison> {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-bench-'))
  const browser = await openBareBrowser(folder, movingLine)
  // Returns CPU milliseconds per second for the launcher and the bare page. If a counter goes from
  // 1000 to 1300 during the two seconds, the result is 150. The 300 ms before the first reading
  // keep the work of switching tabs out.
  const workWith = async (tab: string) => {
    await launcher.evaluate(`controlPanelPage._switchTab('${tab}')`)
    await delay(300)
    const workUpToNow = () => [userOf(launcher).processId, browser.processId].map(cpuTimeOf)
    const before = workUpToNow()
    await delay(2000)
    const [show = 0, line = 0] = workUpToNow().map((work, index) => (work - (before[index] ?? 0)) / 2)
    return { show, line }
  }
  // `void` keeps `evaluate` from waiting for the end of the workflow, which has to play during all
  // turns. Three turns with two tabs wait about 3 * 2 * 2.3 = 13.8 s, less than the 20.3 s until
  // the last step.
  await launcher.evaluate('void tab._runScript()')
  const { measured, floor } = await measureInTurns(
    3,
    async () => (await workWith('workflow')).show,
    async () => {
      const { show, line } = await workWith('models')
      // The hidden timeline draws no moving line, so the cost of a bare one is added to keep the
      // comparison fair.
      return show + line
    },
  )
  await browser.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  return { what: 'playing timeline in sight, work in a second', unit: 'ms', measured, floor, aim: { more: 100 } }
}

/** A page with a moving line, as large as the launcher's timeline. It scrolls along with the line, too. */
const movingLine = `<div id="view" style="width: 1020px; height: 390px; overflow: auto; background: white">
  <div style="position: relative; width: 9000px; height: 1800px">
    <div id="line" style="position: absolute; width: 2px; height: 100%; background: red; will-change: translate"></div>
  </div>
</div>
<script>
  setInterval(() => {
    const x = Math.round(0.12 * performance.now()) % 8000
    line.style.translate = x + 'px'
    view.scrollLeft = x - 880
  }, 33)
</script>`

/** Delays in milliseconds. */
interface Lateness {
  /**
   * How far the playhead was past a step's start when the step was triggered.
   */
  readonly steps: readonly number[]
  /**
   * How late plain timers fired that were set for the same starts.
   */
  readonly timers: readonly number[]
}

/** Script for the page, like all texts below. */
const makeShow = `async musicAddress => {
  controlPanelPage.currentTab = 'workflow'
  await controlPanelPage.enterControlPanel()
  while (controlPanelPage.hotkeys.length === 0) await new Promise(resolve => setTimeout(resolve, 50))
  const keys = controlPanelPage.hotkeys.filter(({ type }) => type === 'ToggleExpression')

  globalThis.tab = controlPanelPage.getTab('workflow')
  const script = tab.store.createScript('Show')
  globalThis.steps = Array.from({ length: 500 }, (_, index) => ({
    type: 'expression',
    moduleId: 'expressions',
    targetId: keys[index % keys.length].hotkeyID,
    laneId: 'track_' + ((index % 20) + 1),
    startMs: 500 + 200 * Math.floor(index / 5),
  }))
  tab.store.updateScript(script.id, { steps, audios: [{ url: musicAddress }] })
  tab._renderWithScroll()

  Element.prototype.setPointerCapture = () => {}
  globalThis.turn = 0
  globalThis.fire = (Kind, type, target, more) =>
    target.dispatchEvent(new Kind(type, { bubbles: true, cancelable: true, pointerId: 1, ...more }))
  ${timeOfDrawing}
}`

/**
 * Presses the pointer only while `turn` is 0 and never releases it, so all later calls continue
 * one drag. The pointer moves 9 pixels per turn, from 709 up to 1051, and jumps back to 700 at
 * turn 40.
 */
const dragClip = `() => {
  const clip = document.querySelector('.cp-wf-timeline-clip')
  const { x, y } = clip.getBoundingClientRect()
  if (turn === 0) fire(PointerEvent, 'pointerdown', clip, { clientX: x + 20, clientY: y + 20 })
  turn += 1
  fire(PointerEvent, 'pointermove', document.body, { clientX: 700 + 9 * (turn % 40), clientY: 700 })
}`

/**
 * Releases the clip that dragging still holds. The scale is reset before each wheel event, so that
 * every turn starts from the same one, while the parity of `turn` alternates the direction.
 */
const zoomIn = `() => {
  fire(PointerEvent, 'pointerup', document.body, {})
  tab._uiState.timelineScale = 0.12
  const place = { clientX: 900, clientY: 700, ctrlKey: true, deltaY: (turn += 1) % 2 ? 100 : -100 }
  fire(WheelEvent, 'wheel', document.querySelector('.cp-wf-lanes'), place)
}`

/**
 * Replaces `trigger` right after the start, before the first step is due at 500 ms. The nth call
 * is compared with the nth start in sorted order: the sixth step is due at 700 ms, so a playhead
 * at 703 counts as 3 ms late. The plain timers run in the same page and suffer from the same
 * clicks and scrolling.
 */
const playShow = `(async () => {
  tab._selectedStepIds = new Set()
  const { steps } = tab._currentScript()
  const starts = steps.map(({ startMs }) => startMs).sort((one, other) => one - other)
  const late = { steps: [], timers: [] }
  const playing = tab._runScript()
  const { expressions } = tab._run
  const { trigger } = expressions
  expressions.trigger = step => {
    late.steps.push(tab._run.playheadMs - starts[late.steps.length])
    return trigger.call(expressions, step)
  }
  const begin = performance.now()
  for (const startMs of starts) {
    setTimeout(() => late.timers.push(performance.now() - begin - startMs), startMs)
  }
  const use = setInterval(() => {
    const clips = document.querySelectorAll('.cp-wf-timeline-clip')
    clips[Math.floor(Math.random() * clips.length)]?.click()
    document.querySelector('#cp-wf-step-list')?.scrollBy(40, 0)
  }, 150)
  await playing
  clearInterval(use)
  return late
})()`
