import { expect, onTestFinished, test, vi } from 'vitest'
import { reportCrash } from './diagnostics.ts'
import { extendStartTimeout, stopStartTimeout, watchPage } from './page-watch.ts'

vi.mock('./diagnostics.ts', () => ({ reportCrash: vi.fn() }))

test('a page has 30 s to start from the settings that it has read, and minutes after long ones', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const afterSeconds = (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000)
    return vi.mocked(reportCrash).mock.calls.length
  }
  watchPage({ on: () => {} } as never)
  expect(afterSeconds(25)).toBe(0)
  extendStartTimeout({ isLong: false })
  expect(afterSeconds(25)).toBe(0)
  for (let portion = 0; portion < 5; portion += 1) {
    extendStartTimeout({ isLong: true })
    expect(afterSeconds(100)).toBe(0)
  }
  extendStartTimeout({ isLong: false })
  expect(afterSeconds(31), 'the user is told once').toBe(1)
  extendStartTimeout({ isLong: true })
  expect(afterSeconds(60)).toBe(1)

  watchPage({ on: () => {} } as never)
  stopStartTimeout()
  extendStartTimeout({ isLong: true })
  expect(afterSeconds(300)).toBe(1)
})
