/*
 * Takes two measurements from the move requests that the simulated VTube Studio records with their
 * times of arrival. The first looks at the pauses within one slow camera move. The second
 * interrupts a slow move with a quick one, in turns with a plugin that sends the bare requests
 * itself. Both sides of the second are recognised by the same duration of 0.3 seconds.
 */
import { startLauncher, startSimulatedVts } from '../../../e2e/launcher.ts'
import { signedInPlugin } from '../../../simulators/vts/test-plugin.ts'
import { type Comparison, measureInTurns, quantile } from './comparison.ts'

/** Milliseconds between two steps of a default camera move. */
const frameMs = 33

/**
 * Measures how evenly the steps of a long camera move reach VTube Studio, and how soon the next click replaces the
 * move.
 */
export async function measureCamera(): Promise<readonly Comparison[]> {
  const vts = await startSimulatedVts()
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  await launcher.evaluate(openCameras)
  vts.clearLists()
  await launcher.evaluate(`controlPanelPage.getTab('cameras').restoreCamera(slow)`)
  const times = vts.requests('MoveModelRequest').map(({ time }) => time)
  // Since slice drops the first time, `index` points at the one before: arrivals at 0, 33 and 70
  // give pauses of 33 and 37.
  const gaps = times.slice(1).map((time, index) => time - (times[index] ?? time))

  const plugin = await signedInPlugin(vts.port)
  const arrivalOfTurn = (began: number) => {
    // The steps of the slow move may still be in the list, so the turn is told apart by its
    // duration, which must match that of the `quick` camera.
    const turn = vts.requests('MoveModelRequest').find(({ data }) => data.timeInSeconds === 0.3)
    return (turn?.time ?? Number.NaN) - began
  }
  const takeovers = await measureInTurns(
    20,
    async () => {
      vts.clearLists()
      return arrivalOfTurn(Number(await launcher.evaluate(switchCamera)))
    },
    async () => {
      vts.clearLists()
      const began = Date.now()
      // The fewest possible requests: get the position, stop the model there, confirm it, and turn it
      const position = { valuesAreRelativeToModel: false, size: 0 }
      await plugin.ask('CurrentModelRequest')
      await plugin.ask('MoveModelRequest', { ...position, timeInSeconds: 0 })
      await plugin.ask('CurrentModelRequest')
      await plugin.ask('MoveModelRequest', { ...position, timeInSeconds: 0.3 })
      return arrivalOfTurn(began)
    },
  )
  await plugin.close()
  await launcher.close()
  await vts.stop()
  // The 0.95 quantile leaves out about one pause in twenty. With a floor of 33 ms, it may be at
  // most 43 ms.
  return [
    {
      what: 'camera move, longest of 20 pauses',
      unit: 'ms',
      measured: quantile(gaps, 0.95),
      floor: frameMs,
      aim: { more: 10 },
    },
    { what: 'next camera, until the model turns to it', unit: 'ms', ...takeovers, aim: { more: 40 } },
  ]
}

/**
 * Keeps the ids of both cameras as globals of the page, where later expressions find them as
 * `slow` and `quick`.
 */
const openCameras = `(async () => {
  controlPanelPage.currentTab = 'cameras'
  await controlPanelPage.enterControlPanel()
  globalThis.slow = cameraStoreInstance.createCamera({ size: -40, timeInSeconds: 10 }).camera.id
  globalThis.quick = cameraStoreInstance.createCamera({ size: 0, timeInSeconds: 0.3 }).camera.id
})()`

/**
 * Doesn't wait for the slow camera, so that its move of 10 seconds is still under way after 300
 * ms. The clock starts only then, just before the switch.
 */
const switchCamera = `(async () => {
  const tab = controlPanelPage.getTab('cameras')
  tab.restoreCamera(slow)
  await new Promise(resolve => setTimeout(resolve, 300))
  const began = Date.now()
  await tab.restoreCamera(quick)
  return began
})()`
