import { expect, onTestFinished, test, vi } from 'vitest'
import { reportCrash } from './diagnostics.ts'
import { extendStartTimeout, stopStartTimeout, watchPage } from './page-watch.ts'

vi.mock('./diagnostics.ts', () => ({ reportCrash: vi.fn() }))

test('a page has 30 s to start from the last settings that it has read', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const afterSeconds = (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000)
    return vi.mocked(reportCrash).mock.calls.length
  }
  watchPage({ on: () => {} } as never)
  for (let portion = 0; portion < 5; portion += 1) {
    expect(afterSeconds(25)).toBe(0)
    extendStartTimeout()
  }
  expect(afterSeconds(31), 'the user is told once').toBe(1)
  extendStartTimeout()
  expect(afterSeconds(60)).toBe(1)

  watchPage({ on: () => {} } as never)
  stopStartTimeout()
  extendStartTimeout()
  expect(afterSeconds(60)).toBe(1)
})
