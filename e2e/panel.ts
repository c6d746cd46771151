import { afterAll, afterEach, beforeAll, expect } from 'vitest'
import type { controlPanelRequests } from '../app/bridge/control-panel.ts'
import type { UnknownRecord } from '../shared/records.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'

export type Operation = keyof typeof controlPanelRequests

/** Calls operations of the control panel as the pages do, in the launcher of the moment. */
export function panelOf(launcher: () => Launcher) {
  return (operation: Operation, ...given: readonly unknown[]) =>
    launcher().evaluate(`apiService.${operation}(...${JSON.stringify(given)})`) as Promise<UnknownRecord>
}

/** For what follows on its own; a busy machine may take its time, and a VTube Studio in a bad mood even more. */
export function eventually<Value>(read: () => Promise<Value> | Value) {
  return expect.poll(read, { timeout: process.env.VTS_MOOD ? 30_000 : 10_000, interval: 20 })
}

export interface OpenPanel {
  readonly vts: SimulatedVts
  readonly launcher: Launcher
  readonly user: ReturnType<typeof userOf>
}

/**
 * All tests of a file share one launcher and a quick VTube Studio, which has no faults at the start of each. The panel
 * stands open on the tab, if one is named.
 */
export function usePanel(tab: string | null, take: (opened: OpenPanel) => void): void {
  let opened: OpenPanel | undefined
  beforeAll(async () => {
    const vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
    const launcher = await startLauncher({ vtsRoot: vts.folder })
    opened = { vts, launcher, user: userOf(launcher) }
    take(opened)
    if (tab) await launcher.evaluate(`(controlPanelPage.currentTab = '${tab}', controlPanelPage.enterControlPanel())`)
  }, 60_000)
  afterEach(async () => {
    await opened?.vts.clearFaults()
    await opened?.launcher.evaluate(forgetMessages)
  })
  afterAll(async () => {
    await opened?.launcher.close()
    expect(opened?.vts.crashes()).toEqual([])
    await opened?.vts.stop()
  }, 60_000)
}
