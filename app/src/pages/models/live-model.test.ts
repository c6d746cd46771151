import { expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

import { LiveModelWatch } from './live-model.ts'

const shown = { success: true, model: { modelID: 'fox', modelName: 'Fox' } }
const silent = { success: false, error: 'VTube Studio connection lost or timed out' }
const running = (vts_running: boolean) => ({ success: true, vts_running })

test.each([
  ['answers too late', [silent], running(true), 'Fox'],
  ['has been closed', [silent], running(false), undefined],
  ['shows nobody', [{ success: false, error: 'No model loaded' }], running(true), undefined],
])('the model on stage keeps its mark while VTube Studio is there: one that %s', async (_what, later, state, name) => {
  vi.useFakeTimers()
  vi.stubGlobal('document', new EventTarget())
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
  bridge.reset({ cpGetCurrentModel: [shown, ...later], checkVtsRunning: state })
  const watch = new LiveModelWatch(() => {})
  watch.watchOver({} as HTMLElement)
  watch.follow()
  view.see(true)
  await vi.advanceTimersByTimeAsync(1000)
  expect(watch.current?.name).toBe('Fox')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(watch.current?.name).toBe(name)
  view.see(false)
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
