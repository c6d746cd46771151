/*
 * Checks the limits of the layout, the reload that a workflow waits for, the banner above the
 * steps and the lifetime of notices. The fake bridge is loaded in `vi.hoisted`, which runs before
 * the imports below it.
 */
import { expect, test, vi } from 'vitest'

vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { cleanStatus } from '../../live/reload-status-rules.ts'
import { fakeStage } from '../fake-host.ts'
import { normalizedScript } from '../normalize.ts'
import { boundedSidebar, boundedSplit, readLayout } from './layout.ts'
import { Notices } from './notices.ts'
import { pendingReload, preflightBanner } from './preflight.ts'

test.each([
  ['nothing', null, [false, 240, 0.5, 0.12]],
  ['something else', { sidebarWidth: 0, splitRatio: 'x', timelineScale: 0 }, [false, 240, 0.5, 0.12]],
  [
    'values out of bounds',
    { sidebarCollapsed: 1, sidebarWidth: 9000, splitRatio: 7, timelineScale: 2 },
    [true, 480, 0.85, 0.5],
  ],
])('reads an arrangement from %s', (_what, stored, expected) => {
  // The expected values follow the property order in readLayout: collapsed, width, split, scale. A
  // stored 0 counts as missing and gives the default, while 9000 is cut to 480.
  expect(Object.values(readLayout(stored))).toEqual(expected)
})

test('the list leaves room for the rest, whatever the window', () => {
  // 42 % of 500 is 210, raised to 260; 42 % of 1500 is 630, cut to 480. A wanted width of 100 is
  // raised to 180.
  expect([boundedSidebar(900, 500), boundedSidebar(900, 1500), boundedSidebar(100, 1500)]).toEqual([260, 480, 180])
  expect([boundedSplit(-1), boundedSplit(2)]).toEqual([0.2, 0.85])
})

test('says which reload a workflow needs before it can run, even if its steps are not marked', () => {
  const host = fakeStage()
  const step = { type: 'background', moduleId: 'backgrounds', requireReload: true }
  const item = { ...step, type: 'item', moduleId: 'items' }
  const marked = normalizedScript({ steps: [step, { ...step, reloadReason: 'x' }, item] })
  // The item is marked too but not counted, so the two background steps make 2. The reason comes
  // from the first one, which has none.
  expect(pendingReload(host.cp, marked)).toEqual({ mode: 'reload', count: 2, reason: '' })

  const imported = normalizedScript({ steps: [{ ...step, requireReload: false }, item] })
  expect(pendingReload(host.cp, imported)).toBeNull()
  const { domains, summary } = cleanStatus
  // The unmarked step now counts because its whole domain needs a reload.
  const backgrounds = { ...domains.backgrounds, needsReload: true }
  host.status = { ...cleanStatus, domains: { ...domains, backgrounds }, summary: { ...summary, applyMode: 'restart' } }
  expect(pendingReload(host.cp, imported)).toEqual({ mode: 'restart', count: 1, reason: '' })
})

test.each([
  ['a tick when nothing is in the way', null, [], true, ['', '✓ workflow.preflightOk']],
  ['nothing while the workflow can not run, or when it changes the model', null, [], false, ['', '']],
  ['one line for the first warning, one for all others', null, ['a', 'b', 'c'], false, ['is-warning', 'a\nb · c']],
  [
    'all warnings above a notice',
    { message: 'bound', type: 'success' as const },
    ['a', 'b'],
    true,
    ['is-warning', 'a · b\nbound'],
  ],
])('above the steps stands %s', (_what, notice, warnings, isReady, expected) => {
  // `values` lists the expressions of the template in order, the class name first and the title
  // second.
  const [className, title] = preflightBanner(notice, warnings, isReady).values
  expect([className, title]).toEqual(expected)
})

test('a notice stays long enough to be read, and a newer one takes its place', () => {
  vi.useFakeTimers()
  const draw = vi.fn()
  const notices = new Notices(draw)
  notices.show('first', 'success', 20_000)
  vi.advanceTimersByTime(19_000)
  notices.show('second', 'warning', 4000)
  // The warning asked for 4 seconds but gets the minimum of 15. The first notice's timer would
  // have fired after 1 second, had it not been cleared. Two notices and one removal make 3 draws.
  vi.advanceTimersByTime(14_999)
  expect(notices.current?.message).toBe('second')
  vi.advanceTimersByTime(1)
  expect([notices.current, draw.mock.calls.length]).toEqual([null, 3])
  vi.useRealTimers()
})
