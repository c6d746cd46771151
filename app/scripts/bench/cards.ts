import { startLauncher, startSimulatedVts } from '../../../e2e/launcher.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { signedInPlugin } from '../../../simulators/vts/test-plugin.ts'
import { type Comparison, takeTurns } from './comparison.ts'

const frame = 1000 / 60
const request = 'CurrentModelRequest'

/** What the user notices of 1,000 cards: how long a change takes to be drawn, and how fast a click is. */
export async function measureCards(): Promise<readonly Comparison[]> {
  const vts = await startSimulatedVts()
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  const plugin = await signedInPlugin(vts.port)
  const timeOf = (expression: string) => async () => Number(await launcher.evaluate(expression))
  await launcher.evaluate(makeCards)
  const state = await takeTurns(50, timeOf(changeState), async () => frame)
  const place = await takeTurns(50, timeOf(changePlace), async () => frame)
  const arrivalAfter = async (began: number) => {
    while (vts.requests(request).length === 0) await delay(5)
    return (vts.requests(request)[0]?.time ?? 0) - began
  }
  const click = await takeTurns(
    50,
    async () => {
      vts.clearLists()
      return arrivalAfter(Number(await launcher.evaluate(clickCard)))
    },
    async () => {
      vts.clearLists()
      const began = Date.now()
      await plugin.ask(request)
      return arrivalAfter(began)
    },
  )
  await plugin.close()
  await launcher.close()
  await vts.stop()
  return [
    { what: 'changed state among 1,000 cards', unit: 'ms', ...state, aim: { times: 1 } },
    { what: 'changed place among 1,000 cards', unit: 'ms', ...place, aim: { times: 1 } },
    { what: 'click on a card, until VTube Studio has it', unit: 'ms', ...click, aim: { more: 5 } },
  ]
}

/** A click asks VTube Studio for something quick here, since loading a model takes as long as the model is big. */
const makeCards = `(async () => {
  controlPanelPage.currentTab = 'models'
  await controlPanelPage.enterControlPanel()
  globalThis.tab = controlPanelPage.getTab('models')
  await tab._fetchModels()
  const cardOf = (_, index) => ({ ...tab._models[index % tab._models.length], modelID: 'model' + index })
  tab._models = Array.from({ length: 1000 }, cardOf)
  tab.redraw()
  apiService.cpLoadModel = () => apiService.cpGetModelPosition().then(() => ({ success: false, error: 'none' }))
  globalThis.turn = 0
  globalThis.timeOfDrawing = async change => {
    await new Promise(requestAnimationFrame)
    const began = performance.now()
    change()
    document.body.getBoundingClientRect()
    return performance.now() - began
  }
})()`

const changeState = `timeOfDrawing(() => {
  tab._currentModelID = 'model' + (turn += 1)
  tab.redraw()
})`

const changePlace = `timeOfDrawing(() => tab.toggleFavorite('model' + (turn += 1)))`

/** The message of the click before has raised the window, which goes on for a while. */
const clickCard = `(async () => {
  while (tab._switching) await new Promise(requestAnimationFrame)
  document.querySelectorAll('.toast').forEach(toast => toast.remove())
  await new Promise(resolve => setTimeout(resolve, 200))
  const began = Date.now()
  document.querySelector('[data-model-id=model' + (turn += 1) + ']').click()
  return began
})()`
