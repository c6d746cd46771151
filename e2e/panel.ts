import { expect } from 'vitest'
import type { controlPanelRequests } from '../app/bridge/control-panel.ts'
import type { UnknownRecord } from '../shared/records.ts'
import type { Launcher } from './launcher.ts'

export type Operation = keyof typeof controlPanelRequests

/** Calls operations of the control panel as the pages do, in the launcher of the moment. */
export function panelOf(launcher: () => Launcher) {
  return (operation: Operation, ...given: readonly unknown[]) =>
    launcher().evaluate(`apiService.${operation}(...${JSON.stringify(given)})`) as Promise<UnknownRecord>
}

/** For what follows on its own; a busy machine may take its time. */
export function eventually<Value>(read: () => Promise<Value> | Value) {
  return expect.poll(read, { timeout: 10_000, interval: 20 })
}
