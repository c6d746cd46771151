/*
 * Prepares a simulated VTube Studio and a launcher with thousands of entries, for measurements
 * that need a full program. Items, backgrounds and expressions are written as files before VTube
 * Studio starts. Cameras and workflows belong to the launcher, so they are created in its page
 * afterwards. The caller gets both programs running and has to stop them.
 */
import { copyFileSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { type Launcher, startLauncher, startSimulatedVts } from '../../../e2e/launcher.ts'
import type { SimulatedVts } from '../../../simulators/vts/index.ts'
import { parseUnityJson, unityJson } from '../../../simulators/vts/unity-json.ts'

/** Numbers of entries that a streamer collects over years. */
const counts = { items: 2500, backgrounds: 300, expressions: 300, cameras: 120, workflows: 150 }

/** Starts a launcher with such a collection, and opens its control panel. */
export async function startWithCollection(): Promise<{ readonly launcher: Launcher; readonly vts: SimulatedVts }> {
  const vts = await startSimulatedVts({ running: false })
  const { items, backgrounds, models } = vts.folders
  // The five pictures lie in the items folder and serve as sources for the backgrounds too.
  const pictures = ['bread', 'fan', 'guitar', 'mic', 'mug'].map(name => path.join(items, `${name}.png`))
  copyAll(pictures, items, counts.items)
  copyAll(pictures, backgrounds, counts.backgrounds)
  addExpressions(path.join(models, 'Inky', 'Inky.vtube.json'))
  await vts.start()
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  await launcher.evaluate(fillPanel)
  return { launcher, vts }
}

function copyAll(pictures: readonly string[], folder: string, count: number): void {
  for (let index = 0; index < count; index += 1) {
    // Goes round the pictures: prop 0 is the bread, prop 4 the mug, and prop 5 the bread again.
    // The new names leave the sources untouched.
    copyFileSync(pictures[index % pictures.length] ?? '', path.join(folder, `prop ${index}.png`))
  }
}

function addExpressions(modelFile: string): void {
  const model = parseUnityJson(readFileSync(modelFile, 'utf8')) as { Hotkeys: { HotkeyID: string }[] }
  const [first] = model.Hotkeys
  // Each copy keeps the other settings of the model's first hotkey, whose kind therefore decides
  // what the copies are.
  const more = Array.from({ length: counts.expressions }, (_, index) => ({
    ...first,
    HotkeyID: index.toString(16).padStart(32, 'e'),
    Name: `Look ${index}`,
  }))
  // Writes the whole model back with its own hotkeys first, so that they still work as before.
  writeFileSync(modelFile, unityJson({ ...model, Hotkeys: [...model.Hotkeys, ...more] }))
}

/**
 * Waits for the hotkeys, since the workflow steps are made from them and would otherwise be empty.
 * Each workflow gets up to 20 steps, half a second apart, so the last starts at 9,500 ms. Items
 * and backgrounds are fetched explicitly, as their tabs needn't have been opened.
 */
const fillPanel = `(async () => {
  await controlPanelPage.enterControlPanel()
  while (controlPanelPage.hotkeys.length === 0) await new Promise(resolve => setTimeout(resolve, 50))
  const cameras = controlPanelPage.getTab("cameras")._store
  for (let index = 0; index < ${counts.cameras}; index += 1) cameras.createCamera({ name: 'Camera ' + index })
  const workflows = controlPanelPage.getTab('workflow').store
  const steps = controlPanelPage.hotkeys.slice(0, 20).map(({ hotkeyID }, index) =>
    ({ type: 'expression', moduleId: 'expressions', targetId: hotkeyID, startMs: 500 * index }))
  for (let index = 0; index < ${counts.workflows}; index += 1) {
    workflows.updateScript(workflows.createScript('Show ' + index).id, { steps })
  }
  await controlPanelPage.getTab('items')._fetchItems()
  await controlPanelPage.getTab('backgrounds')._fetchBackgrounds()
})()`
