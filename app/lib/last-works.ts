import { withTimeLimit } from '../../shared/async/time-limit.ts'

const closing = new AbortController()
const works = new Set<Promise<unknown>>()

/** Aborted once the window has closed: nobody waits for a download any more. */
export const windowClosed = closing.signal

/** For what must not stay half done: the launcher ends only after it, however it ends. */
export function toTheEnd<Outcome>(work: Promise<Outcome>): Promise<Outcome> {
  const finish = () => works.delete(work)
  works.add(work)
  work.then(finish, finish)
  return work
}

/** One that hangs, as with a drive that is gone, must not keep the launcher from being started again for ever. */
const patienceMs = 10 * 60_000

/** For the end of the launcher. */
export async function finishWorks(): Promise<void> {
  closing.abort(new Error('The window has closed'))
  const error = () => new Error('Works that do not end')
  await withTimeLimit(Promise.allSettled(works), { milliseconds: patienceMs, error }).catch(() => {})
}
