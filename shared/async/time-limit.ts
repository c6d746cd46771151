export interface TimeLimit {
  readonly milliseconds: number
  readonly error: () => Error
  /** Stops the operation when time is up. Without it the operation continues, and only the caller stops waiting. */
  readonly end?: () => void
}

/** Waits for an operation, but no longer than the limit. The timer doesn't keep the process running. */
export function withTimeLimit<Result>(operation: Promise<Result>, limit: TimeLimit): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      reject(limit.error())
      limit.end?.()
    }, limit.milliseconds)
    letProcessEnd(timer)
    operation.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

export function delay(milliseconds: number): Promise<void> {
  return new Promise(resolve => setTimeout(resolve, milliseconds))
}

/** Lets the Node process end while the timer is running. In the page, timers are numbers and need no such call. */
function letProcessEnd(timer: unknown): void {
  if (typeof timer === 'object' && timer !== null && 'unref' in timer) (timer as { unref(): void }).unref()
}
