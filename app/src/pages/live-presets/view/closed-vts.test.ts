/*
 * Drives a `ClosedVts` with answers from the fake bridge and checks the reason it holds, along
 * with how often the stage loses its scene and the change callback runs. The steps depend on their
 * order, since each starts from the reason and connection state that the previous one left.
 */
import { expect, test, vi } from 'vitest'
import { stage } from '../../../stage/stage.ts'
import { ClosedVts } from './closed-vts.ts'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

test('the presets page forgets the scene once VTube Studio is closed, but not while it is connected', async () => {
  vi.useFakeTimers()
  const lose = vi.spyOn(stage, 'loseScene')
  const onChange = vi.fn()
  const vts = new ClosedVts(onChange)
  const model = { success: true, model: { modelID: 'yuzu' } }
  bridge.reset({ checkVtsRunning: { success: true, vts_running: false }, cpGetCurrentModel: model })
  vts.handleVtsChange({ isConnected: true })
  await vi.advanceTimersByTimeAsync(0)
  expect([vts.reason, lose.mock.calls.length]).toEqual([null, 0])

  bridge.answers.checkVtsRunning = { success: true, vts_running: true }
  vts.handleVtsChange({ isConnected: false })
  // Zero milliseconds let the promises of the immediate check settle, but don't reach the second
  // check, which waits 2000 ms after a lost connection.
  await vi.advanceTimersByTimeAsync(0)
  expect(vts.reason).toBeNull()
  // VTube Studio was only still shutting down
  bridge.answers.checkVtsRunning = { success: true, vts_running: false }
  await vi.advanceTimersByTimeAsync(2000)
  expect([vts.reason, lose.mock.calls.length, onChange.mock.calls.length]).toEqual(['closed', 1, 1])

  // VTube Studio was closed while the connection was paused for a command, so no event has reported it
  bridge.answers.cpGetCurrentModel = model
  vts.handleVtsChange({ isConnected: true })
  await vi.advanceTimersByTimeAsync(0)
  expect(vts.reason).toBeNull()
  // The event still says connected, so it is the failed model request that reveals the lost
  // connection and lets `closed` stand.
  bridge.answers.cpGetCurrentModel = { success: false, reason: 'connection' }
  vts.handleVtsChange({ isConnected: true })
  await vi.advanceTimersByTimeAsync(0)
  expect(vts.reason).toBe('closed')

  bridge.answers.checkVtsRunning = { success: true, vts_running: false, vts_disk_away: true }
  vts.handleVtsChange({ isConnected: false })
  await vi.advanceTimersByTimeAsync(0)
  expect(vts.reason).toBe('disk-away')
  vi.useRealTimers()
})
