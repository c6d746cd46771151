/*
 * Checks how a watch on the live model reacts to scripted bridge answers, with the 10 s polls
 * driven by fake timers. `watchOfPage` builds a new watch and hands out triggers for visibility
 * and connection. Polling needs both a visible page and either `follow()` or a connection event,
 * so the tests fire these separately. Each polling test hides the page at its end, which stops the
 * poll.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

/**
 * Hoisted above the static imports, so the bridge is loaded before the services that are imported
 * below.
 */
const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { isKnownToVts, LiveModelWatch } from './live-model.ts'

const shown = { success: true, model: { modelID: 'fox', modelName: 'Fox' } }
const silent = { success: false, reason: 'connection' }
const running = (vts_running: boolean) => ({ success: true, vts_running })

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('document', new EventTarget())
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

// `silent` means no answer, so the running state decides: true keeps "Fox", false clears it.
// `no_model` is an answer in itself and clears the name even though VTube Studio runs.
test.each([
  ['answers too late', [silent], running(true), 'Fox'],
  ['has been closed', [silent], running(false), undefined],
  ['shows nobody', [{ success: false, reason: 'no_model' }], running(true), undefined],
])('the mark of the live model follows a VTube Studio that %s', async (_what, later, state, name) => {
  bridge.reset({ cpGetCurrentModel: [shown, ...later], checkVtsRunning: state })
  const { watch, see } = watchOfPage()
  watch.follow()
  see(true)
  await vi.advanceTimersByTimeAsync(1000)
  expect(watch.current?.name).toBe('Fox')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(watch.current?.name).toBe(name)
  see(false)
})

test('the page says why VTube Studio has closed, also when its disk is disconnected later', async () => {
  // Only the three silent polls use up a state. In the last of them VTube Studio runs but gives no
  // answer, which leaves "disk-away" in place until a model is shown.
  const states = [running(false), { ...running(false), vts_disk_away: true }, running(true)]
  bridge.reset({ cpGetCurrentModel: [shown, silent, silent, silent, shown], checkVtsRunning: states })
  const { watch, see } = watchOfPage()
  watch.follow()
  see(true)
  const reasons = []
  for (let poll = 0; poll < 5; poll += 1) {
    await vi.advanceTimersByTimeAsync(poll === 0 ? 1000 : 10_000)
    reasons.push(watch.closedReason)
  }
  // While VTube Studio starts again, it doesn't answer yet
  expect(reasons).toEqual([null, 'closed', 'disk-away', 'disk-away', null])
  see(false)
})

test('VTube Studio is not polled until the plugin is allowed; then the card shows the model without a launch', async () => {
  bridge.reset({ cpGetCurrentModel: shown })
  const { watch, see, connect } = watchOfPage()
  see(true)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(bridge.calls).toEqual([])
  connect()
  // Zero milliseconds lets the pending answer arrive without reaching the next 10 s poll.
  await vi.advanceTimersByTimeAsync(0)
  expect(watch.current?.name).toBe('Fox')
  see(false)
})

test('the next start follows the model at once, unless another VTube Studio has been chosen', () => {
  bridge.reset()
  configService.setVtsPath('D:\\VTS')
  expect(isKnownToVts()).toBe(false)
  watchOfPage().connect()
  expect(isKnownToVts()).toBe(true)
  configService.setVtsPath('E:\\VTS')
  expect(isKnownToVts()).toBe(false)
})

/** Returns a watch, and functions that send it events of the page and of VTube Studio. */
function watchOfPage() {
  const view = { see: (_isInView: boolean) => {} }
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(tell: (changes: readonly { readonly isIntersecting: boolean }[]) => void) {
        view.see = isIntersecting => tell([{ isIntersecting }])
      }
      observe() {}
    },
  )
  // The spy must be in place before `watchWhileVisible` subscribes, because `connect` calls the
  // handler recorded there.
  const onVtsChange = vi.spyOn(apiService, 'onVtsChange')
  const watch = new LiveModelWatch(() => {})
  watch.watchWhileVisible({} as HTMLElement)
  return {
    watch,
    see: (isInView: boolean) => view.see(isInView),
    connect: () => onVtsChange.mock.lastCall?.[0]({ isConnected: true }),
  }
}
