import { type Launcher, startLauncher, startSimulatedVts, withoutGuide } from '../../../e2e/launcher.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { makeSampleModels } from '../../../simulators/models/index.ts'
import type { SimulatedVts } from '../../../simulators/vts/index.ts'
import { type Comparison, measureInTurns } from './comparison.ts'

/** Two models of each kind, so that each launch switches to another model. */
const kinds = { encrypted: ['Mochi.dat', 'Yuzu.dat'], plain: ['Inky.vtube.json', 'Ember.vtube.json'] } as const

/**
 * Measures the time from the click on a model until VTube Studio is asked to load it, compared with the same request
 * through the live bridge.
 */
export async function measureLaunch(): Promise<readonly Comparison[]> {
  const vts = await startSimulatedVts({ running: false, settings: { modelLoadPause: 0, modelLoadTime: 20 } })
  await makeSampleModels(vts.folder)
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  await launcher.evaluate(`configService.setAutoEnterControlPanelAfterLaunch(false)`)
  await launcher.evaluate(withoutGuide)
  const rows: Comparison[] = []
  for (const [kind, [clicked, other]] of Object.entries(kinds)) {
    // The first launch also starts VTube Studio and the virtual drive
    const otherModel = (await launch(vts, launcher, other)).modelID
    const times = await measureInTurns(
      10,
      async () => (await launch(vts, launcher, clicked)).time,
      async () => (await requestAfter(vts, launcher, throughBridge(otherModel))).time,
    )
    rows.push({ what: `click on a model, ${kind}`, unit: 'ms', ...times, aim: { more: 150 } })
  }
  await launcher.close()
  await vts.stop()
  return rows
}

/** Clicks on a model. Returns the milliseconds until VTube Studio is asked to load it, and its id. */
export async function launch(vts: SimulatedVts, launcher: Launcher, file: string) {
  const button = JSON.stringify(`.btn-launch[data-path$="${file}"]`)
  while (!(await launcher.evaluate(`document.querySelector(${button}) !== null`))) await delay(50)
  const request = await requestAfter(vts, launcher, `(document.querySelector(${button}).click(), Date.now())`)
  while (!(await launcher.evaluate('modelsPage._launchPromise === null'))) await delay(50)
  // Wait for the watchdog and the live bridge to start
  await delay(1500)
  return request
}

/**
 * Runs an action in the page. Returns the milliseconds until VTube Studio is asked to load a model, and that model's
 * id.
 */
async function requestAfter(vts: SimulatedVts, launcher: Launcher, action: string) {
  vts.clearLists()
  const began = Number(await launcher.evaluate(action))
  for (;;) {
    const [request] = vts.requests('ModelLoadRequest')
    if (request) return { time: request.time - began, modelID: String(request.data.modelID) }
    await delay(5)
  }
}

/** Loads a model through the live bridge. Connects first, since the launcher is usually connected. */
const throughBridge = (modelID: string) => `(async () => {
  await apiService.cpGetCurrentModel()
  const began = Date.now()
  const { success, error } = await apiService.cpLoadModel(${JSON.stringify(modelID)})
  if (!success) throw new Error(error)
  return began
})()`
