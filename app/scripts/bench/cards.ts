/*
 * Fills the models tab with 1,000 cards and times three kinds of change in the page: another
 * current model, another favourite, and an element outside the list. The expressions at the end
 * run inside the page and rely on the globals that makeCards leaves there, so it has to run first.
 * The floor is a constant, not a measurement.
 */
import { startLauncher, startSimulatedVts } from '../../../e2e/launcher.ts'
import { type Comparison, measureInTurns } from './comparison.ts'
import { timeOfDrawing } from './time-of-drawing.ts'

/**
 * About 16.7 ms, one frame at 60 Hz. With an aim of `times: 1`, the median change has to be drawn
 * within a single frame.
 */
const frameMs = 1000 / 60

/** Measures how long a visible change takes to be drawn among 1,000 cards. */
export async function measureCards(): Promise<readonly Comparison[]> {
  const vts = await startSimulatedVts()
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  const timeOf = (expression: string) => async () => Number(await launcher.evaluate(expression))
  await launcher.evaluate(makeCards)
  const state = await measureInTurns(50, timeOf(changeState), async () => frameMs)
  const order = await measureInTurns(50, timeOf(changeOrder), async () => frameMs)
  const notice = await measureInTurns(50, timeOf(toggleNotice), async () => frameMs)
  await launcher.close()
  await vts.stop()
  return [
    { what: 'changed state among 1,000 cards', unit: 'ms', ...state, aim: { times: 1 } },
    { what: 'changed place among 1,000 cards', unit: 'ms', ...order, aim: { times: 1 } },
    { what: 'a notice beside 1,000 cards', unit: 'ms', ...notice, aim: { times: 1 } },
  ]
}

/**
 * The cards are copies of the fetched models with ids from model0 to model999. nextInSight goes
 * round the first twelve, model1 to model11 and then model0, so that successive changes affect
 * different cards.
 */
const makeCards = `(async () => {
  controlPanelPage.currentTab = 'models'
  await controlPanelPage.enterControlPanel()
  globalThis.tab = controlPanelPage.getTab('models')
  await tab._fetchModels()
  const cardOf = (_, index) => ({ ...tab._models[index % tab._models.length], modelID: 'model' + index })
  tab._models = Array.from({ length: 1000 }, cardOf)
  tab.redraw()
  globalThis.turn = 0
  globalThis.nextInSight = () => 'model' + ((turn += 1) % 12)
  ${timeOfDrawing}
})()`

const changeState = `timeOfDrawing(() => {
  tab._currentModelID = nextInSight()
  tab.redraw()
})`

const changeOrder = `timeOfDrawing(() => tab.toggleFavorite(nextInSight()))`

/**
 * Adds the notice in one turn and removes it in the next, so the median covers both.
 */
const toggleNotice = `timeOfDrawing(() => {
  const notice = document.querySelector('#notice')
  if (notice) notice.remove()
  else document.body.append(Object.assign(document.createElement('p'), { id: 'notice', textContent: 'Saved' }))
})`
