import type { UnknownRecord } from '../../shared/records.ts'

/** How a request goes wrong. */
export type Fault =
  | { readonly kind: 'slow'; readonly milliseconds: number }
  | { readonly kind: 'silent' }
  /** An error page in place of an answer. */
  | { readonly kind: 'broken'; readonly status: number }
  | { readonly kind: 'refusal'; readonly error: string; readonly code?: string }
  /** The work is done, but the connection breaks before the answer. */
  | { readonly kind: 'lost answer' }
  /** Members in place of the true ones; one that is undefined is missing. */
  | { readonly kind: 'lie'; readonly members: UnknownRecord }
  /** The connection breaks when this much of the file has been sent. */
  | { readonly kind: 'cut'; readonly percent: number }
  /** The file has another content than announced, and the same size. */
  | { readonly kind: 'damage' }

interface Waiting {
  readonly request: string
  readonly fault: Fault
  left: number
}

/** What tests have asked to go wrong; the oldest fault of a request comes first. */
export class Faults {
  #waiting: readonly Waiting[] = []

  /** `request` is a path such as `account/sign-in`, or `files` for every download. */
  add(request: string, fault: Fault, times = 1): void {
    this.#waiting = [...this.#waiting, { request, fault, left: times }]
  }

  clear(): void {
    this.#waiting = []
  }

  take(request: string): Fault | undefined {
    const found = this.#waiting.find(waiting => waiting.request === request)
    if (!found) return undefined
    found.left -= 1
    this.#waiting = this.#waiting.filter(({ left }) => left > 0)
    return found.fault
  }
}
