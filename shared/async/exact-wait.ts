/** The browser ends timers of a longer time at once. */
const longestTimer = 2 ** 31 - 1

/** Windows counts long waits in steps of 16 ms; only short timers are exact. */
const exactTimer = 25

/** Waits until a moment of `performance.now()`, or until the signal comes. */
export async function waitUntil(moment: number, signal: AbortSignal): Promise<void> {
  for (let left = moment - performance.now(); left > 0 && !signal.aborted; left = moment - performance.now()) {
    const isShort = left <= 2 * exactTimer
    // Browsers drop parts of a millisecond. The timer would end too early, and one more takes 4 ms, however short it is.
    await pause(Math.min(isShort ? Math.ceil(left) : left - exactTimer, longestTimer), signal)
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
