/*
 * Checks that an expression is switched off with the right number of hotkey triggers, since one
 * too many would switch it on again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { apiService } from '../../../../services/api-service.ts'
import type { Panel } from '../../panel.ts'
import { CameraExpressions } from './camera-expressions.ts'
import { liveCameraStage } from './camera-stage.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const panel = {
  hotkeys: [{ file: 'smile', hotkeyID: 'key' }],
  // Passes the trigger on to the API service, so that it appears in the journal of the fake
  // bridge.
  getTab: () => ({ triggerHotkeyForWorkflow: (id: string) => apiService.cpTriggerHotkey(id) }),
} as unknown as Panel
const lost = { success: false, reason: 'connection', error: 'No answer' }
const shown = (smile: boolean) => ({ success: true, expressionStates: { smile, hat: true } })

// In the last case the toggle worked but its answer was lost. The second look finds `smile` off,
// so the count stays 1.
test.each([
  { when: 'answers at once', states: [shown(true)], toggles: [{ success: true }], count: 1 },
  { when: 'is silent for a moment', states: [lost, lost, shown(true)], toggles: [{ success: true }], count: 1 },
  { when: 'misses the hotkey', states: [shown(true)], toggles: [lost, { success: true }], count: 2 },
  { when: 'loses only its answer', states: [shown(true), shown(false)], toggles: [lost], count: 1 },
])('the expression of a camera is turned off once when VTube Studio $when', async ({ states, toggles, count }) => {
  bridge.reset({
    cpGetExpressionState: [...states],
    cpTriggerHotkey: [...toggles],
    checkVtsRunning: { success: true, vts_running: true },
  })
  const restoring = new CameraExpressions(liveCameraStage(panel)).remove(['smile'])
  // The removal is awaited only after the fake clock has moved, because its pause of 250 ms would
  // otherwise never end.
  await vi.advanceTimersByTimeAsync(2000)
  await restoring
  expect(bridge.journal.filter(name => name === 'cpTriggerHotkey')).toHaveLength(count)
})
