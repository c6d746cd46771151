/*
 * Plays a user who switches to V1 and returns, with each restart imitated by a fresh copy of the
 * module. The journal shows how often the user was asked and which backup was restored.
 */
import { beforeEach, expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))
/**
 * Hoisted because the mock below reads it; each case sets its own answer.
 */
const user = vi.hoisted(() => ({ answer: undefined as string | undefined }))
vi.mock('../../components/choice-dialog.ts', () => ({
  async showChoices() {
    bridge.journal.push('asked')
    return user.answer
  },
}))

/** Loads the module again, like a restart of the launcher: only stored values stay. */
async function start() {
  vi.resetModules()
  const { forgetResetForV1, noteResetForV1, offerToRestoreAfterV1, resetForV1 } = await import('./v1-return.ts')
  const restorePreviousModels = async () => {
    // The path has to be read before it is forgotten on the next line.
    bridge.journal.push(`restored ${resetForV1()}`)
    forgetResetForV1()
  }
  return { noteResetForV1, offer: () => offerToRestoreAfterV1({ restorePreviousModels }) }
}

beforeEach(() => bridge.reset())

test.each([
  ['restore', ['asked', 'restored first switch']],
  ['keep', ['asked']],
  // The user presses Escape, which answers nothing
  [undefined, ['asked', 'asked']],
])('a user who comes back from the V1 launcher is asked until they have answered: %s', async (answer, expected) => {
  user.answer = answer
  const first = await start()
  await first.offer()
  first.noteResetForV1('first switch')
  // Must not replace the first backup, hence 'restored first switch' in the expected journal.
  first.noteResetForV1('second switch')
  await first.offer()
  // The first offer had nothing to restore, and the second came in the same run as the switch.
  expect(bridge.journal).toEqual([])
  // Two restarts with two offers each: without an answer the user is asked once per start, so
  // twice in all.
  for (let again = 0; again < 2; again += 1) {
    const { offer } = await start()
    await offer()
    await offer()
  }
  expect(bridge.journal).toEqual(expected)
})
