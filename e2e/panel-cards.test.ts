import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'
import { eventually } from './panel.ts'

/** The models tab stands for all tabs with cards: they share everything but what a click does. */

let vts: SimulatedVts
let launcher: Launcher
let user: ReturnType<typeof userOf>

beforeAll(async () => {
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  launcher = await startLauncher({ vtsRoot: vts.folder })
  user = userOf(launcher)
}, 60_000)

afterEach(async () => {
  await vts.clearFaults()
  await page(`document.querySelectorAll('.toast').forEach(toast => toast.remove())`)
})

afterAll(async () => {
  await launcher?.close()
  expect(vts.crashes()).toEqual([])
  await vts.stop()
}, 60_000)

test('shows what VTube Studio offers', async () => {
  await page(`void (controlPanelPage.currentTab = 'models', controlPanelPage.enterControlPanel())`)
  await eventually(cards).toEqual(['+', 'Ember', '*Inky', 'Morel', 'Nimbus', 'Velvet Noctis'])
})

test('a click brings the model on stage, and only what VTube Studio has confirmed is lit', async () => {
  await vts.addFault('ModelLoadRequest', { answer: 153, times: 'always' })
  await user.clickOn(card('Ember'))
  await eventually(toasts).toContainEqual(expect.stringContaining('Model switch failed'))
  expect(await cards()).toContain('*Inky')

  await vts.clearFaults()
  await vts.configure({ modelLoadTime: 600, modelLoadAnswer: 'after loading' })
  await user.clickOn(card('Ember'))
  await eventually(() => page(`document.querySelector('${card('Ember')}').ariaBusy`)).toBe('true')
  expect(await page(`controlPanelPage.getTab('models').switchModel('other')`)).toMatchObject({ reason: 'switching' })
  await eventually(cards).toContain('*Ember')
  expect((await vts.state()).model?.name).toBe('Ember')
  await eventually(toasts).toContainEqual('Model switched successfully: Ember')
})

test('a list that cannot be read says why, and the button beside it tries again', async () => {
  await vts.addFault('AvailableModelsRequest', { answer: 1, times: 2 })
  await user.clickOn('[data-cp-action=refresh-models]')
  await eventually(() => page(`document.querySelector('.cp-models .empty-state.is-error')?.textContent`)).toBeTruthy()
  await user.clickOn('.empty-state [data-cp-action=refresh-models]')
  await eventually(cards).toHaveLength(6)
})

const page = (expression: string) => launcher.evaluate(expression)

const card = (name: string) => `.cp-model-card[title="${name}"]`

/** Names as they stand, with a star for the one on stage and a plus for the card that adds others. */
const cards = () =>
  page(`[...document.querySelectorAll('.cp-models .cp-card')].map(card =>
    card.matches('.cp-add-card') ? '+' : (card.matches('.active') ? '*' : '') + card.querySelector('.cp-card-name').textContent)`)

const toasts = () => page(`[...document.querySelectorAll('.toast')].map(toast => toast.textContent)`)
