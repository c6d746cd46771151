import { rmSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'
import { eventually } from './panel.ts'

let services: SimulatedServices
let vts: SimulatedVts
let launcher: Launcher
let user: ReturnType<typeof userOf>

beforeAll(async () => {
  services = await startServices()
  process.env.LAUNCHER_ADDRESSES = services.environment.LAUNCHER_ADDRESSES
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  const { backgrounds, items } = vts.folders
  for (const file of [path.join(backgrounds, 'beach.png'), path.join(items, 'umbrella.png')]) rmSync(file)
  launcher = await startLauncher({ vtsRoot: vts.folder, env: services.environment })
  user = userOf(launcher)
  await page(`(() => {
    const view = { log: [], render() {}, renderStorageInfo() {}, setSyncAvailable() {}, showError(text) { this.log.push(text) },
      setLoading(show, text) { if (show) this.log.push(text) } }
    const fitting = { needsCameraBinding: () => false, openCameraRebind: async () => true,
      applyItemSceneCalibrations: workflow => workflow, applyLivePresetModelEffectPreference: workflow => workflow }
    window.presets = new LivePresetsPage(() => ({ view, fitting }))
    window.use = id => presets.enableLivePreset(presets.livePresets.find(({ livePresetId }) => livePresetId === id))
    window.toasts = []
    new MutationObserver(() => { for (const toast of document.querySelectorAll('.toast')) if (!toasts.includes(toast.textContent)) toasts.push(toast.textContent) }).observe(document.body, { childList: true, subtree: true })
  })()`)
}, 120_000)

afterAll(async () => {
  await launcher?.close()
  await Promise.all([services.stop(), vts.stop()])
}, 60_000)

function page(expression: string): Promise<unknown> {
  return launcher.evaluate(expression)
}

async function watch(seconds: number) {
  const began = Date.now()
  let last = ''
  while (Date.now() - began < seconds * 1000) {
    await new Promise(resolve => setTimeout(resolve, 50))
    const state = await vts.state().catch(() => null)
    const dialog = await page(`document.querySelector('dialog, .dialog')?.textContent?.replace(/\\s+/g, ' ') ?? ''`)
    const now = JSON.stringify([dialog, state?.background, state?.items.map(({ fileName }) => fileName).join(), await page(`toasts.splice(0)`), await page(`presets.view.log.splice(0)`)])
    if (now !== last) console.log(Date.now() - began, now)
    last = now
    if (dialog) await page(`document.querySelector('.dialog .btn-primary')?.click()`)
    if (await page(`window.over`)) break
  }
}

test('trial', async () => {
  await page(`presets.catalogue.open()`)
  console.log(await page(`presets.view.log.splice(0)`))
  console.log(await page(`presets.livePresets.map(({ livePresetId }) => livePresetId)`))
  for (const id of ['beach_afternoon', 'beach_afternoon', 'night_concert', 'tea_time', 'winter_lights']) {
    console.log('=======', id)
    await page(`(window.over = false, use('${id}').then(played => { window.over = played ? 'played' : 'not' }), 0)`)
    await watch(40)
    console.log(await page(`window.over`))
  }
  console.log((await launcher.log()).split('\n').filter(line => /LivePreset|Workflow|error/i.test(line)).slice(-30).join('\n').slice(0, 6000))
}, 300_000)
