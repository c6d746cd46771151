/*
 * Holds the current notice, removes it after a time that depends on its type, and calls `draw` at
 * each change.
 */
import type { NoticeType } from '../host.ts'

const minDurationMs = { error: 30_000, warning: 15_000, success: 5000 } as const

export interface Notice {
  readonly message: string
  readonly type: NoticeType
}

/** Shows one notice at a time. A new notice replaces the last one. */
export class Notices {
  readonly #draw: () => void
  #timer: ReturnType<typeof setTimeout> | undefined
  current: Notice | null = null

  constructor(draw: () => void) {
    this.#draw = draw
  }

  show(message: string, wantedType: string = 'warning', milliseconds = 0): void {
    const type = wantedType === 'error' || wantedType === 'success' ? wantedType : 'warning'
    this.#set({ message, type })
    // The minimum wins over a shorter wish: a warning with 4000 stays for 15000. NaN and Infinity
    // also give the minimum.
    const time = Number.isFinite(milliseconds) ? Math.max(milliseconds, minDurationMs[type]) : minDurationMs[type]
    this.#timer = setTimeout(() => this.#set(null), time)
  }

  #set(notice: Notice | null): void {
    // Otherwise the replaced notice's timer would remove the new one early.
    clearTimeout(this.#timer)
    this.current = notice
    this.#draw()
  }
}
