/*
 * Launches models and opens the control panel while the simulated VTube Studio has its API
 * switched off, then switches it on and waits for the interrupted action to finish. All tests
 * share one simulator and one launcher; the permission given in the first test still holds in the
 * later ones, so the order matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts } from './launcher.ts'
import { eventually } from './panel.ts'

/** Every new VTube Studio has its plugin API off. Whatever the user wanted goes on once they have turned it on. */

let vts: SimulatedVts
let launcher: Launcher

beforeAll(async () => {
  // With `leave open`, the permission question stays until the first test answers it.
  vts = await startSimulatedVts({ settings: { modelLoadPause: 0, modelLoadTime: 20, permission: 'leave open' } })
  await vts.user.switchApi(false)
  launcher = await startLauncher({ vtsRoot: vts.folder })
  await launcher.evaluate(`configService.setAutoEnterControlPanelAfterLaunch(false)`)
})

// If the setup fails halfway, either variable can still be unset.
afterAll(async () => {
  await launcher?.close()
  await vts?.stop()
})

test('the launch of a model goes on by itself, and asks the user to click Allow', async () => {
  await launch('Nimbus')
  await eventually(dialogText).toContain('Your model then loads by itself.')
  await vts.user.switchApi(true)
  await eventually(dialogText).toContain('Click Allow in VTube Studio')
  await vts.user.answerQuestion(true)
  await eventually(modelOnStage).toBe('Nimbus')
  // The launcher has to wait for the running program instead of starting it a second time.
  expect(vts.runs().starts).toHaveLength(1)
})

test('the launch of a model also goes on when the user has closed the question to turn the API on', async () => {
  await vts.user.switchApi(false)
  await launch('Inky')
  await eventually(dialogText).toContain('does not let the launcher in')
  await press("I'll turn it on myself")
  await eventually(dialogText).toContain('Waiting for VTube Studio')
  await vts.user.switchApi(true)
  await eventually(modelOnStage).toBe('Inky')
})

// With `null` the question stays open, and has to vanish by itself once the API is on.
test.each([null, "I'll turn it on myself"])(
  'the control panel opens by itself once the API is on, after the answer %s',
  async answer => {
    await vts.user.switchApi(false)
    await launcher.evaluate(`void app.enterControlPanel()`)
    await eventually(dialogText).toContain('The control panel then opens by itself.')
    if (answer) {
      await press(answer)
      await eventually(problem).toBe('off')
    }
    await vts.user.switchApi(true)
    await eventually(problem).toBeNull()
    await eventually(() => launcher.evaluate(`document.querySelector(".badge-live") !== null`)).toBe(true)
    // An empty text means no open dialog. The one start is still that of the first test.
    expect([await dialogText(), vts.runs().starts.length]).toEqual(['', 1])
    // The next row has to begin outside the control panel.
    await launcher.evaluate(`controlPanelPage.exitControlPanel()`)
  },
)

/**
 * Takes the last active dialog, and '' if there is none. The backslash is doubled because the
 * expression is itself a template string.
 */
const dialogText = () =>
  launcher.evaluate(`[...document.querySelectorAll('dialog.active')].at(-1)?.textContent.replace(/\\s+/g, ' ') ?? ''`)
/** Why the control panel shows no cards. */
const problem = () => launcher.evaluate(`document.querySelector('[data-vts]')?.dataset.vts ?? null`)
const modelOnStage = async () => (await vts.state()).model?.name

async function launch(name: string): Promise<void> {
  // An earlier launch may still be finishing, although its model is already on stage.
  await eventually(() => launcher.evaluate(`modelsPage._launchPromise`)).toBeNull()
  await launcher.evaluate(`[...document.querySelectorAll('.model-card')]
    .find(card => card.querySelector('.model-name')?.textContent === '${name}').querySelector('.btn-launch').click()`)
}

async function press(label: string): Promise<void> {
  await launcher.evaluate(`[...document.querySelectorAll('dialog.active button')]
    .findLast(button => button.textContent.trim() === ${JSON.stringify(label)}).click()`)
}
