/** Longest time for a timer, in milliseconds. The browser ends longer timers immediately. */
const maxTimerMs = 2 ** 31 - 1

/** Timers of up to this length are exact, in milliseconds. Windows rounds long ones to steps of 16 ms. */
const exactTimerMs = 25

/** Waits until `performance.now()` reaches this moment, or until the signal is aborted. */
export async function waitUntil(moment: number, signal: AbortSignal): Promise<void> {
  for (let left = moment - performance.now(); left > 0 && !signal.aborted; left = moment - performance.now()) {
    const isShort = left <= 2 * exactTimerMs
    // Round up, since browsers ignore fractions of a millisecond: the timer would end too early, and another timer
    // takes at least 4 ms.
    await pause(Math.min(isShort ? Math.ceil(left) : left - exactTimerMs, maxTimerMs), signal)
  }
}

export function waitFor(milliseconds: number, signal: AbortSignal): Promise<void> {
  return waitUntil(performance.now() + milliseconds, signal)
}

function pause(milliseconds: number, signal: AbortSignal): Promise<void> {
  return new Promise(resolve => {
    const end = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', end)
      resolve()
    }
    const timer = setTimeout(end, milliseconds)
    signal.addEventListener('abort', end)
  })
}
