import type { UnknownRecord } from '../../shared/records.ts'

/** How a request goes wrong. */
export type Fault =
  | { readonly kind: 'slow'; readonly milliseconds: number }
  /** Carries out the request only when this promise has settled. */
  | { readonly kind: 'held'; readonly until: Promise<unknown> }
  | { readonly kind: 'silent' }
  /** Answers with an error page. */
  | { readonly kind: 'broken'; readonly status: number }
  | { readonly kind: 'refusal'; readonly error: string; readonly code?: string }
  /** Carries out the request, but drops the connection before the answer. */
  | { readonly kind: 'lost answer' }
  /** Replaces members of the answer; an undefined one is removed. */
  | { readonly kind: 'lie'; readonly members: UnknownRecord }
  /** Drops the connection after this percentage of the file. */
  | { readonly kind: 'cut'; readonly percent: number }
  /** Sends a damaged file of the same size. */
  | { readonly kind: 'damage' }

interface Waiting {
  readonly request: string
  readonly fault: Fault
  left: number
}

/** Faults that tests have ordered. Each request gets the oldest one that fits. */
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
