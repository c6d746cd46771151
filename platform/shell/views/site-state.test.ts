/*
 * Feeds made-up browser events into a `SiteState` and a `SiteHealthCheck` and checks which trouble
 * they report. No browser runs: the events are written to a stream that the protocol session
 * reads, and its commands go into another one that nobody answers. Fake timers let the long waits
 * pass at once.
 */
import { PassThrough } from 'node:stream'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Browser } from '../browser.ts'
import { ProtocolPipe } from '../protocol.ts'
import { SiteHealthCheck } from './site-health-check.ts'
import { SiteState } from './site-state.ts'

const address = 'https://shop.example/'
let events: PassThrough
let state: SiteState
let pulse: SiteHealthCheck

beforeEach(() => {
  // `setImmediate` stays real, since `happens` waits for it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearTimeout', 'clearInterval'] })
  events = new PassThrough()
  const session = new ProtocolPipe(new PassThrough(), events).session()
  // `pageId` has to equal the frame id `site` in the events, because the state tells the page from
  // its inner frames by it.
  const browser = { page: session, session, pageId: 'site' } as Partial<Browser> as Browser
  state = new SiteState(browser, () => {})
  pulse = new SiteHealthCheck(session, state)
})
afterEach(() => {
  pulse.stop()
  vi.useRealTimers()
})

test('a site that loads for 30 s counts as silent only while there is nothing to see', async () => {
  await happens('Page.frameStartedLoading', { frameId: 'site' })
  // 29 s stay below the limit of 30 s, and the next 2 s pass it.
  vi.advanceTimersByTime(29_000)
  expect(state.current).toMatchObject({ isLoading: true, trouble: null })
  vi.advanceTimersByTime(2000)
  expect(state.current.trouble).toBe('silent')

  await happens('Page.frameNavigated', { frame: { id: 'site', url: address } })
  expect(state.current).toMatchObject({ address, trouble: null })
  // A page is on show by now, so this load starts no timer and even 100 s change nothing.
  await happens('Page.frameStartedLoading', { frameId: 'site' })
  vi.advanceTimersByTime(100_000)
  expect(state.current.trouble).toBeNull()
})

test('the failure or crash of a site is noticed, that of a frame inside it is not', async () => {
  await happens('Page.frameNavigated', { frame: { id: 'site', url: address } })
  await happens('Page.frameNavigated', { frame: { id: 'advertisement', url: 'chrome-error://x', unreachableUrl: 'x' } })
  expect(state.current).toMatchObject({ address, trouble: null })
  const failed = { id: 'site', url: 'chrome-error://chromewebdata/', unreachableUrl: `${address}cart` }
  await happens('Page.frameNavigated', { frame: failed })
  expect(state.current).toMatchObject({ address: `${address}cart`, trouble: 'failed' })
  // the browser retries by itself
  await happens('Page.frameStartedLoading', { frameId: 'site' })
  await happens('Page.frameStoppedLoading', { frameId: 'site' })
  expect(state.current.trouble).toBe('failed')
  await happens('Inspector.targetCrashed', {})
  expect(state.current.trouble).toBe('crashed')
})

test('a site that hangs is noticed, one that waits for an answer of the user is not', async () => {
  await happens('Page.javascriptDialogOpening', {})
  pulse.start()
  // Long enough for a pause of 4 s and a wait of 8 s for an answer. The async variant lets
  // promises settle between the timers.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(state.current.trouble).toBeNull()
  await happens('Page.javascriptDialogClosed', {})
  await vi.advanceTimersByTimeAsync(20_000)
  expect(state.current.trouble).toBe('unresponsive')
})

async function happens(method: string, params: object): Promise<void> {
  // A zero byte ends each message of the protocol pipe.
  events.write(`${JSON.stringify({ method, params })}\0`)
  // Gives the stream a turn to deliver the message before the test goes on.
  await new Promise(resolve => setImmediate(resolve))
}
