/*
 * Checks `ignoreSecondClicks` without a browser: a stubbed `window` collects the listeners, and
 * simulated clicks go to the first of them. Each case lists its clicks and whether each one gets
 * through.
 */
import { expect, test, vi } from 'vitest'
import { ignoreSecondClicks } from './double-click.ts'

/** `times`: the browser's count of clicks in quick succession. `at`: milliseconds. */
interface Click {
  readonly on: 'label' | 'box' | 'card' | 'other card'
  readonly times: number
  readonly at: number
}

test.each<[string, readonly Click[], readonly boolean[]]>([
  [
    'the second half of a double click',
    [
      { on: 'card', times: 1, at: 0 },
      { on: 'card', times: 2, at: 120 },
    ],
    [true, false],
  ],
  [
    'a second look at the same card',
    [
      { on: 'card', times: 1, at: 0 },
      { on: 'card', times: 2, at: 350 },
    ],
    [true, true],
  ],
  [
    'a card that has come under the pointer since',
    [
      { on: 'card', times: 1, at: 0 },
      { on: 'other card', times: 2, at: 350 },
    ],
    [true, false],
  ],
  [
    'the text beside a tick, which the browser passes on to the tick',
    [
      { on: 'label', times: 1, at: 0 },
      { on: 'box', times: 1, at: 0 },
      { on: 'label', times: 2, at: 350 },
      { on: 'box', times: 2, at: 350 },
    ],
    [true, true, true, true],
  ],
])('%s', (_case, clicks, counted) => {
  const listeners: ((event: unknown) => void)[] = []
  vi.stubGlobal('window', { addEventListener: (_type: string, listener: () => void) => listeners.push(listener) })
  ignoreSecondClicks()
  // The label and the tick lie in no button or card, so `closest` finds null for both and they
  // compare as the same control.
  const controls = { card: {}, 'other card': {}, label: null, box: null }
  const isCounted = ({ on, times, at }: Click) => {
    const stop = vi.fn()
    // Only the selector for controls contains `.cp-card`. The query for `[data-each-click]` gets
    // null, so no click here is exempt.
    const target = { closest: (selector: string) => (selector.includes('.cp-card') ? controls[on] : null) }
    const event = { type: 'click', target, detail: times, timeStamp: at + 1000 }
    listeners[0]?.({ ...event, preventDefault: stop, stopImmediatePropagation: stop })
    // One mock stands for both methods that stop an event: no call means that the click counted.
    return stop.mock.calls.length === 0
  }
  // The order matters, since the filter compares each click with the one before.
  expect(clicks.map(isCounted)).toEqual(counted)
  vi.unstubAllGlobals()
})
