/*
 * Runs the control panel against a simulated VTube Studio with slow and silent settings, and
 * checks that items and models still load and unload correctly. Both tests share one simulator and
 * one launcher.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { type Launcher, startLauncher, startSimulatedVts } from './launcher.ts'
import { panelOf } from './panel.ts'

/** An evening with every fault that VTube Studio can have. */

const nimbus = 'f0c5a11e000000000000000000000002'

describe('a VTube Studio that answers early, holds on to what it has, and says nothing while a big model loads', () => {
  let vts: SimulatedVts
  let launcher: Launcher
  // The launcher is passed as a function because it exists only after beforeAll.
  const panel = panelOf(() => launcher)

  beforeAll(async () => {
    vts = await startSimulatedVts({
      settings: { itemSettleTime: 2000, silentWhileLoading: true, modelLoadTime: 13_000 },
    })
    launcher = await startLauncher({ vtsRoot: vts.folder })
  })

  afterAll(async () => {
    await launcher?.close()
    expect(vts.crashes()).toEqual([])
    await vts.stop()
  })

  test('an item gives way to itself and is taken away, both right after it was loaded', async () => {
    const mug = { fileName: 'mug.png', fadeTime: 0 }
    expect(await panel('cpLoadItem', mug)).toMatchObject({ success: true, unloadedCount: 0 })
    const { instanceID, unloadedCount } = await panel('cpLoadItem', mug)
    // Loading the same file again replaces the first item, hence one unloaded item where the first
    // load had 0.
    expect(unloadedCount).toBe(1)
    expect(await panel('cpUnloadItem', instanceID)).toMatchObject({ success: true, confirmedBySceneState: true })
  })

  test('a model that takes longer than a request may last is loaded once, and the panel goes on', async () => {
    const loaded = { success: true, model: { modelID: nimbus } }
    expect(await panel('cpLoadModel', nimbus)).toMatchObject(loaded)
    // This request follows the slow load at once and must still find the model. The count below
    // shows that waiting did not lead to a second load request.
    expect(await panel('cpGetHotkeys')).toMatchObject(loaded)
    expect(vts.requests('ModelLoadRequest')).toHaveLength(1)
  })
})
