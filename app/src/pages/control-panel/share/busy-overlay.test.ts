/*
 * Runs two overlapping tasks through `whileBusy`, ends them in either order and records the
 * overlay's text after each end. The newest task that still runs must give the text.
 */
import { expect, test, vi } from 'vitest'
import { whileBusy } from './busy-overlay.ts'

const { cover } = vi.hoisted(() => ({ cover: { text: '' } }))
vi.mock('../../../utils/loading-overlay.ts', () => ({
  showLoading: (text: string) => void Object.assign(cover, { text }),
  hideLoading: () => void Object.assign(cover, { text: '' }),
}))
vi.mock('../../../services/api-service.ts', () => ({ apiService: {} }))

test.each([
  ['inside each other', ['second', 'first'], ['first', '']],
  ['side by side', ['first', 'second'], ['second', '']],
])('the busy overlay stays until the last of two operations %s has ended', async (_case, order, covers) => {
  // Holds each task's resolver, so that the test decides when a task ends.
  const ends = new Map<string, () => void>()
  const running = new Map(
    ['first', 'second'].map(text => [
      text,
      whileBusy(text, () => new Promise<void>(resolve => void ends.set(text, resolve))),
    ]),
  )
  const seen: string[] = []
  for (const text of order) {
    ends.get(text)?.()
    // Once this promise settles, the `finally` block of `whileBusy` has already updated the
    // overlay.
    await running.get(text)
    seen.push(cover.text)
  }
  expect(seen).toEqual(covers)
})
