/*
 * Drives `loadModel` against a hand-made session and a clock that moves only when that session
 * answers or waits. The model named in the answers decides whether the load counts as late or as
 * ignored.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { loadModel } from './model-file-reload.ts'
import type { Session } from './session.ts'

const before = { modelLoaded: true, modelID: 'fox', timeSinceModelLoaded: 1e6 }
const after = { modelLoaded: true, modelID: 'owl', timeSinceModelLoaded: 0 }

test.each([
  {
    what: 'still names the model before, but late',
    silentMs: 5000,
    answers: [before, before, after],
    outcome: 'loaded',
  },
  { what: 'keeps the model before', silentMs: 0, answers: [before], outcome: 'ignored' },
])('a model that is to load when VTube Studio $what', async ({ silentMs, answers, outcome }) => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const pass = (milliseconds: number) => vi.setSystemTime(Date.now() + milliseconds)
  const left = [...answers]
  const request = async (type: string) => {
    if (type === 'ModelLoadRequest') return {}
    // The 5000 ms of the first answer don't count towards the 3000 ms of quiet that end in
    // `ignored`. In the other case 16 waits of 200 ms do: 3200 > 3000.
    pass(left.length === answers.length ? silentMs : 5)
    return left.length > 1 ? left.shift() : left[0]
  }
  const session = { request, connected: async () => true, waitFor: async () => void pass(200) } as unknown as Session
  expect(await loadModel(session, 'owl', Date.now() + 60_000)).toBe(outcome)
})
