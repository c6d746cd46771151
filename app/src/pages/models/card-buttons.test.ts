/*
 * Checks that a burst of pointer movements over the model list sends a single request to the
 * backend.
 */
import { expect, test, vi } from 'vitest'
import type { ModelsPage } from './models-page.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

import { bindCardButtons } from './card-buttons.ts'

test('moving the pointer over the cards wakes the backend with one request, also after a long pause', () => {
  vi.useFakeTimers()
  bridge.reset({ checkVtsRunning: { success: true } })
  // A bare event target is enough, since binding only sets `onclick` and adds listeners.
  const modelList = new EventTarget()
  bindCardButtons({ elements: { modelList } } as unknown as ModelsPage)
  const reach = () => {
    for (let move = 0; move < 5; move += 1) modelList.dispatchEvent(new Event('pointermove'))
  }
  reach()
  expect(bridge.journal).toEqual(['checkVtsRunning'])
  // Longer than the 30 seconds in which further movements are ignored.
  vi.advanceTimersByTime(60_000)
  reach()
  expect(bridge.journal).toEqual(['checkVtsRunning', 'checkVtsRunning'])
  vi.useRealTimers()
})
