import { afterAll, afterEach, beforeAll, expect } from 'vitest'
import type { controlPanelRequests } from '../app/bridge/control-panel.ts'
import type { UnknownRecord } from '../shared/records.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'

export type Operation = keyof typeof controlPanelRequests

/** Calls the control panel's requests from the page of the current launcher. */
export function panelOf(launcher: () => Launcher) {
  return (operation: Operation, ...given: readonly unknown[]) =>
    launcher().evaluate(`apiService.${operation}(...${JSON.stringify(given)})`) as Promise<UnknownRecord>
}

/** Waits until `read` returns the expected value, also on a busy machine. */
export function eventually<Value>(read: () => Promise<Value> | Value) {
  return expect.poll(read, { timeout: 60_000, interval: 20 })
}

/** Reloads the page, which then has lost its state. */
export async function reloadPage({ evaluate }: Launcher): Promise<void> {
  await evaluate(`void (window.isOld = true, setTimeout(() => location.reload()))`)
  const newPage = `!window.isOld && globalThis.app?.started.then(() => true)`
  await eventually(() => evaluate(newPage).catch(() => false)).toBe(true)
}

export interface OpenPanel {
  readonly vts: SimulatedVts
  readonly launcher: Launcher
  readonly user: ReturnType<typeof userOf>
}

/**
 * Starts one launcher and one fast VTube Studio for all tests of a file. Each test begins without faults, and with
 * `tab` open in the control panel if it isn't null.
 */
export function usePanel(tab: string | null, take: (opened: OpenPanel) => void): void {
  let opened: OpenPanel | undefined
  beforeAll(async () => {
    const vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
    const launcher = await startLauncher({ vtsRoot: vts.folder })
    opened = { vts, launcher, user: userOf(launcher) }
    take(opened)
    if (tab) await launcher.evaluate(`(controlPanelPage.currentTab = '${tab}', controlPanelPage.enterControlPanel())`)
  })
  afterEach(async () => {
    await opened?.vts.clearFaults()
    await opened?.launcher.evaluate(forgetMessages)
  })
  afterAll(async () => {
    await opened?.launcher.close()
    expect(opened?.vts.crashes()).toEqual([])
    await opened?.vts.stop()
  })
}
