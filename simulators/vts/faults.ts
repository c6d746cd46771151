/*
 * Keeps an ordered list of faults and hands them out to matching requests. `take` finds, counts
 * down and removes in one step, so a fault with `times` 2 is returned twice and is then gone.
 */
import { isDeepStrictEqual } from 'node:util'
import type { UnknownRecord } from '../../shared/records.ts'
import type { Fault, NamedFault } from './settings.ts'

/** Faults that tests have ordered. Each request gets the oldest one that fits. */
export class Faults {
  #waiting: readonly { readonly fault: NamedFault; left: number }[] = []

  constructor(faults: readonly NamedFault[]) {
    for (const fault of faults) this.add(fault)
  }

  get permanent(): readonly NamedFault[] {
    return this.#waiting.filter(({ fault }) => fault.times === 'always').map(({ fault }) => fault)
  }

  add(fault: NamedFault): void {
    const left = fault.times === 'always' ? Number.POSITIVE_INFINITY : (fault.times ?? 1)
    this.#waiting = [...this.#waiting, { fault, left }]
  }

  clear(): void {
    this.#waiting = []
  }

  take(request: string, data: UnknownRecord): Fault | undefined {
    const found = this.#waiting.find(({ fault }) => fault.request === request && fits(fault, data))
    if (!found) return undefined
    // Infinity minus 1 is still infinity, so faults with 'always' survive the filter below.
    found.left -= 1
    this.#waiting = this.#waiting.filter(({ left }) => left > 0)
    return found.fault
  }
}

/**
 * Without `only` a fault fits whatever the data holds, since `every` is true for an empty list.
 */
function fits({ only = {} }: Fault, data: UnknownRecord): boolean {
  return Object.entries(only).every(([member, value]) => isDeepStrictEqual(data[member], value))
}
