export interface TimeLimit {
  readonly milliseconds: number
  readonly error: () => Error
  /** Ends the operation itself. Without it the operation goes on and only the caller stops waiting. */
  readonly end?: () => void
}

/** Waits for an operation, but no longer than the limit. The timer never keeps a process alive. */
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

/** Timers are objects in Node and numbers in the page. */
function letProcessEnd(timer: unknown): void {
  if (typeof timer === 'object' && timer !== null && 'unref' in timer) (timer as { unref(): void }).unref()
}
