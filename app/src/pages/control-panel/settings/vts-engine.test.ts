/*
 * Checks which interval the engine reports for odd stored values, and what it writes at its start
 * and on a change.
 */
import { expect, test, vi } from 'vitest'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { VTSEngine } from './vts-engine.ts'

// Runs before the static imports, which matters because importing the engine's module already
// creates an engine that reads the store.
await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

// Unusable values give the default of 50, too large ones the limit of 100, and fractions aren't
// rounded.
test.each([
  [{ interval: 0 }, 50],
  [{ interval: 'fast' }, 50],
  [{ interval: 150 }, 100],
  [{ interval: 12.5 }, 12.5],
])('%o reads as %d ms, and reading stores nothing', (stored, interval) => {
  cpStateStore.state.engine = stored
  const save = vi.spyOn(cpStateStore, 'savePatch')
  expect(new VTSEngine().getInterval()).toBe(interval)
  expect(save).not.toHaveBeenCalled()
})

test('the interval is stored within its limits, from the first start on', () => {
  cpStateStore.state.engine = null
  const engine = new VTSEngine()
  expect(cpStateStore.state.engine).toEqual({ interval: 50 })
  engine.setInterval(5)
  expect(cpStateStore.state.engine).toEqual({ interval: 10 })
})
