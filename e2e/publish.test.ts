import { copyFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'
import { eventually } from './panel.ts'
import { BackendScript } from './script.ts'

/** A creator packs a show, and a streamer with folders of her own plays it. */

const script = new BackendScript()
const file = (name: string) => path.join(script.folder, name)
let services: SimulatedServices
let vts: SimulatedVts
let launcher: Launcher
let user: ReturnType<typeof userOf>

beforeAll(async () => {
  services = await startServices()
  process.env.LAUNCHER_ADDRESSES = services.environment.LAUNCHER_ADDRESSES
})
afterEach(async () => {
  await launcher?.close()
  expect(vts.crashes()).toEqual([])
  await vts.stop()
}, 60_000)
afterAll(async () => {
  await services.stop()
  script.remove()
})

async function begin(): Promise<void> {
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  launcher = await startLauncher({
    edition: 'cn',
    vtsRoot: vts.folder,
    env: { ...services.environment, ...script.answerDialogs({}) },
  })
  user = userOf(launcher)
}

const page = (expression: string) => launcher.evaluate(expression)

test('a creator publishes', async () => {
  await begin()
  const { items, backgrounds, effects } = vts.folders
  copyFileSync(path.join(items, 'mug.png'), path.join(items, 'ライト1.png'))
  copyFileSync(path.join(items, 'fan.png'), path.join(items, 'ステージ1.png'))
  copyFileSync(path.join(backgrounds, 'beach.png'), path.join(backgrounds, '舞台.png'))
  services.accounts.add({ mail: 'a@stream.example', password: 'password', username: '星野小满', isCreator: true })
  await page(`apiService.accountLogin({ mail: 'a@stream.example', password: 'password' }).then(() => accountPage.refresh({ silent: true }))`)
  await page(`(controlPanelPage.currentTab = 'workflow', controlPanelPage.enterControlPanel())`)
  await page(`(async () => {
    const { store } = controlPanelPage.getTab('workflow')
    const step = (moduleId, type, targetId) => ({ moduleId, type, targetId })
    store.updateScript(store.createScript('夏日祭典之夜').id, { steps: [
      step('items', 'item', 'ライト1.png'), step('items', 'item', 'ステージ1.png'),
      step('backgrounds', 'background', '舞台'),
      step('items', 'itemScene', 'Tea_Time'),
    ] })
    store.createScript('生日会')
    controlPanelPage.getTab('workflow')._renderWithScroll()
  })()`)
  await eventually(() => page(`document.querySelector('.cp-wf-export-live-preset') !== null`)).toBe(true)
  await user.clickOn('.cp-wf-export-live-preset')
  await eventually(() => page(`document.querySelector('.publish-dialog') !== null`)).toBe(true)
  await page(`new Promise(resolve => setTimeout(resolve, 600))`)
  await launcher.screenshot('/tmp/publish-1.png')
  for (const theme of ['light', 'dark']) {
    await page(`document.documentElement.dataset.theme = '${theme}'`)
    await page(`document.querySelectorAll('.publish-more').forEach(each => { each.open = true })`)
    await page(`document.querySelector('.publish-form').scrollTop = 900`)
    await launcher.screenshot('/tmp/publish-' + theme + '.png')
    await page(`document.querySelector('.publish-form').scrollTop = 9000`)
    await launcher.screenshot('/tmp/publish-' + theme + '-end.png')
  }
}, 120_000)
