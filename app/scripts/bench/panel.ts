import { startLauncher, startSimulatedVts } from '../../../e2e/launcher.ts'
import { type Comparison, measureInTurns } from './comparison.ts'

/**
 * Measures the time from the click on "Control Center" until the current model's cards are drawn, compared with the
 * request for its hotkeys.
 */
export async function measurePanel(): Promise<readonly Comparison[]> {
  const vts = await startSimulatedVts()
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  const timeOf = (expression: string) => async () => Number(await launcher.evaluate(expression))
  const times = await measureInTurns(15, timeOf(opening), timeOf(hotkeys))
  await launcher.close()
  await vts.stop()
  return [{ what: 'opening the control panel', unit: 'ms', ...times, aim: { more: 100 } }]
}

/** Opens the control panel. The model's badge shows that VTube Studio has answered since the click. */
const opening = `(async () => {
  controlPanelPage.currentTab = 'models'
  const began = performance.now()
  document.querySelector('#btn-enter-cp').click()
  const panel = document.querySelector('.cp-fullscreen')
  const isDrawn = () => !panel.hidden && panel.querySelector('.cp-model .badge-live') && panel.querySelector('.cp-card')
  while (!isDrawn()) await new Promise(requestAnimationFrame)
  const time = performance.now() - began
  await new Promise(resolve => setTimeout(resolve, 300))
  await controlPanelPage.exitControlPanel()
  return time
})()`

const hotkeys = `(async () => {
  const began = performance.now()
  const { success, error } = await apiService.cpGetHotkeys()
  if (!success) throw new Error(error)
  return performance.now() - began
})()`
