/*
 * Starts models from their cards and compares what the cards say with what the simulated VTube
 * Studio has on stage. Most of the tests form a chain over one simulator and one folder of user
 * data: the second finds the model that the first left on stage, the third resets the one that the
 * second put there, and a later one starts without a backend. The tests of the card texts and of a
 * VTube Studio that was already running use launchers of their own. `putOnStage` and `waitFor` use
 * whichever launcher the variable holds at the moment, so they go on working after a restart.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeSampleModels } from '../simulators/models/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, mayRestartVts, startLauncher, startSimulatedVts, userOf, withoutGuide } from './launcher.ts'

const quickModels = { modelLoadPause: 0, modelLoadTime: 20 }
/**
 * Owned by this file and not by a launcher, because it has to outlast several of them.
 */
let userData: string
let vts: SimulatedVts
let launcher: Launcher

beforeAll(async () => {
  userData = await mkdtemp(path.join(os.tmpdir(), 'launcher-models-'))
  vts = await startSimulatedVts({ running: false, settings: quickModels })
  await makeSampleModels(vts.folder)
  launcher = await startLauncher({ userData, vtsRoot: vts.folder })
  // After the first launch, the control panel would cover the cards
  await launcher.evaluate(`configService.setAutoEnterControlPanelAfterLaunch(false)`)
  // Has to be run again after a restart, since it takes effect in the page of one launcher.
  await launcher.evaluate(`${withoutGuide}; ${mayRestartVts}`)
})

afterAll(async () => {
  await launcher?.close()
  await vts?.stop()
  // The launcher is closed by now, but Windows may hold its files a little longer, hence the
  // retries.
  await rm(userData, { recursive: true, force: true, maxRetries: 5 })
})

test('a click on a card puts its model on stage, and the card says so', async () => {
  // The sample folder gives twelve models, as the last test expects, but eleven buttons: a damaged
  // model has a card without one.
  await waitFor(`document.querySelectorAll('.btn-launch').length`, 11)
  // The sequence goes from an encrypted model to a plain one and back to an encrypted one. Yuzu
  // has to be the last, because the next test looks for it.
  await putOnStage('Kohaku_v3.dat', 'Kohaku Summer Festival')
  await putOnStage('Inky.vtube.json', 'Inky')
  await putOnStage('Yuzu.dat', 'Yuzu')
})

test('the encrypted models stay when the launcher is killed, and the next one finds them', async () => {
  const before = vts.runs().starts.length
  // SIGKILL leaves the launcher no chance to tidy up, unlike `close`.
  process.kill(userOf(launcher).processId, 'SIGKILL')
  await launcher.close()
  launcher = await startLauncher({ userData, vtsRoot: vts.folder })
  await launcher.evaluate(`${withoutGuide}; ${mayRestartVts}`)
  // Nothing has been clicked in the new launcher, so it must have found out by itself what is on
  // stage.
  await waitFor(`document.querySelector('.is-live .model-name')?.textContent`, 'Yuzu')
  await putOnStage('Mochi.dat', 'Mochi')
  // Mochi must load into the VTube Studio that is already running, without another start.
  expect(vts.runs().starts).toHaveLength(before)
})

test('a reset takes the model off the stage, and its card says so at once', async () => {
  // Lets the launch of the previous test finish, so that the null expected further down says
  // something about the new attempt.
  await waitFor(`modelsPage._launchPromise`, null)
  // Ignore the simulated VTube Studios of other tests. Without intervals, the card must not wait for the next poll
  await launcher.evaluate(`void (apiService.checkVtsRunning = async () => ({ success: true, vts_running: false }),
    window.setInterval = () => 0)`)
  // The dialog is there as soon as `resetModels` returns, so the same expression can confirm it.
  // Its value is that of the click, so the call doesn't wait for the reset to end.
  await launcher.evaluate(
    `(modelsPage.resetModels(), dialogManager.activeDialog.querySelector('.btn-primary').click())`,
  )
  // A launch would undo the reset
  await waitFor(`document.querySelector('#modal-progress.active') !== null`, true)
  await launcher.evaluate(`document.querySelector('#modal-progress button').click()`)
  // Must be turned away while the reset is running: no launch promise appears, and the progress
  // dialog is in sight.
  await launcher.evaluate(`modelsPage.launchModel(modelsPage.models[0].path)`)
  expect(await launcher.evaluate(`modelsPage._launchPromise`)).toBeNull()
  await waitFor(`document.querySelector('#modal-progress.active') !== null`, true)
  await waitFor(`document.querySelector('.toast-success')?.textContent.includes('have been reset')`, true)
  await waitFor(`document.querySelector('.is-live')`, null)
})

test('a long list is drawn in parts, so that the page never stands still', async () => {
  // Counts once right after drawing, before a frame can pass, and then once per frame until all
  // cards are there. The copies get paths of their own, from 0 to 199. They stay in the page,
  // which the next test replaces.
  const counts = await launcher.evaluate(`(async () => {
    const [entry] = modelsPage.models
    modelsPage.models = Array.from({ length: 200 }, (_, index) => ({ ...entry, path: String(index) }))
    modelsPage.renderModelList()
    const count = () => document.querySelectorAll('.model-card').length
    const first = count()
    while (count() < 200) await new Promise(requestAnimationFrame)
    return [first, count()]
  })()`)
  expect(counts).toEqual([24, 200])
})

test('the next start shows the cards although nothing answers', async () => {
  await launcher.close()
  await vts.quit()
  // With no backend at that path and VTube Studio closed, the cards have to come from what earlier
  // runs left in the user data.
  launcher = await startLauncher({ userData, vtsRoot: vts.folder, backend: path.join(vts.folder, 'gone.mjs') })
  await waitFor(`document.querySelectorAll('.btn-launch').length`, 11)
})

/**
 * Names and path carry quotes and angle brackets, which must show up as text and not become
 * markup. The size is 2.5 x 1024 x 1024 bytes, shown as 2.5 MB.
 */
const mochi = {
  path: 'D:\\<i>"Mochi".dat',
  name: 'Mochi',
  product_name: '糯米兔 <3',
  model_name: 'Mochi <b>',
  size: 2_621_440,
  is_free: true,
}
const inky = { path: 'D:\\Inky', name: 'Inky', model_name: 'Inky', author: 'Aya', source_type: 'plain' }
const damaged = { path: 'D:\\aurora', name: 'aurora', corrupted: true, corrupt_error: '损坏', source_type: 'plain' }

// The same three entries read differently: the `cn` cards use `product_name`, mark a free model
// and name the author, with 未知 for a missing one. The `global` cards use `model_name` and leave
// the rest out.
test.each([
  [
    'global',
    [
      'DAT Mochi <b> Launcher Model Model: Mochi <b> Size: 2.5 MB ▶ Launch ↻ Reset',
      'VTS Inky VTS Model Model: Inky ▶ Launch',
      '! aurora.dat Corrupted File corrupted Please re-download and install from where you purchased the model',
    ],
  ],
  [
    'cn',
    [
      'DAT 糯米兔 <3 加密模型 免费版 模型: Mochi <b> 作者: 未知 大小: 2.5 MB ▶ 启动 ↻ 重置',
      'VTS Inky VTS模型 模型: Inky 作者: Aya ▶ 启动',
      '! aurora.dat 已损坏 损坏 请从购买模型的地方重新下载并安装',
    ],
  ],
] as const)('model cards show what the %s edition knows about a model', async (edition, expected) => {
  const other = await startLauncher({ edition, vtsRoot: vts.folder })
  // Collects the text nodes one by one and joins them with spaces, so that words of neighbouring
  // elements don't run together. The doubled backslash reaches the page as a single one.
  const cards = (await other.evaluate(`(async () => {
    await i18n.init()
    return ${JSON.stringify([mochi, inky, damaged])}.map(entry => {
      const place = document.createElement('div')
      place.innerHTML = modelsRenderers.buildModelCardHtml(entry)
      const words = document.createTreeWalker(place, NodeFilter.SHOW_TEXT)
      const text = []
      while (words.nextNode()) text.push(words.currentNode.data)
      return { text: text.join(' ').replace(/\\s+/g, ' ').trim(), path: place.querySelector('.model-card').dataset.path }
    })
  })()`)) as { text: string; path: string }[]
  await other.close()
  expect(cards.map(({ text }) => text)).toEqual(expected)
  // The path must survive the attribute unchanged, because a click finds its model by it.
  expect(cards.map(card => card.path)).toEqual([mochi.path, inky.path, damaged.path])
})

test('a VTube Studio that ran before the encrypted models were there takes them up', async () => {
  const running = await startSimulatedVts({ settings: quickModels })
  await makeSampleModels(running.folder)
  const other = await startLauncher({ vtsRoot: running.folder })
  await other.evaluate(`${withoutGuide}; ${mayRestartVts}`)
  await other.evaluate(`configService.setAutoEnterControlPanelAfterLaunch(false)`)
  try {
    for (const name of ['Inky', 'Yuzu']) {
      await expect.poll(() => other.evaluate(`modelsPage.models.length`), patiently).toBe(12)
      await other.evaluate(`modelsPage.launchModel(modelsPage.models.find(({ name }) => name === '${name}').path)`)
      // Needs no polling, since the evaluation above waits until the launch is over.
      expect((await running.state()).model?.name).toBe(name)
    }
  } finally {
    await other.close()
    await running.stop()
  }
})

const patiently = { timeout: 60_000, interval: 50 }

async function putOnStage(file: string, name: string): Promise<void> {
  // The progress dialog of an earlier launch would lie over the button.
  await waitFor(`document.querySelector('#modal-progress.active') === null`, true)
  await userOf(launcher).clickOn(`.btn-launch[data-path$="${file}"]`)
  // The state can't be read while VTube Studio is down. That counts as no model yet, so the
  // polling continues.
  await expect.poll(async () => (await vts.state().catch(() => null))?.model?.name, patiently).toBe(name)
  await waitFor(`document.querySelector('.is-live .model-name')?.textContent`, name)
}

/**
 * Compares with `toBe`, so the expression should give a primitive value or null.
 */
async function waitFor(expression: string, value: unknown): Promise<void> {
  await expect.poll(() => launcher.evaluate(expression), patiently).toBe(value)
}
