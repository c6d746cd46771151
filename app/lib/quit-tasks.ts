import { withTimeLimit } from '../../shared/async/time-limit.ts'

const closing = new AbortController()
const tasks = new Set<Promise<unknown>>()

/** Aborted when the launcher's window closes, so that downloads stop. */
export const windowClosed = closing.signal

/** Makes the launcher wait for this task before it quits, so that nothing stays half done. */
export function finishBeforeQuit<Outcome>(task: Promise<Outcome>): Promise<Outcome> {
  const finish = () => tasks.delete(task)
  tasks.add(task)
  task.then(finish, finish)
  return task
}

/** The launcher quits without a task that hangs, such as on a lost drive. Otherwise it could never be started again. */
const quitTimeoutMs = 10 * 60_000

/** Waits for all unfinished tasks before the launcher quits. */
export async function finishTasks(): Promise<void> {
  closing.abort(new Error('The window has closed'))
  const error = () => new Error('Works that do not end')
  await withTimeLimit(Promise.allSettled(tasks), { milliseconds: quitTimeoutMs, error }).catch(() => {})
}
