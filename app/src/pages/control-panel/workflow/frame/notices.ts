import type { NoticeType } from '../host.ts'

const shortest = { error: 30_000, warning: 15_000, success: 5000 } as const

export interface Notice {
  readonly message: string
  readonly type: NoticeType
}

/** One short message at a time. A newer one takes its place. */
export class Notices {
  readonly #draw: () => void
  #timer: ReturnType<typeof setTimeout> | undefined
  current: Notice | null = null

  constructor(draw: () => void) {
    this.#draw = draw
  }

  show(message: string, wanted: string = 'warning', milliseconds = 0): void {
    const type = wanted === 'error' || wanted === 'success' ? wanted : 'warning'
    this.#set({ message, type })
    const time = Number.isFinite(milliseconds) ? Math.max(milliseconds, shortest[type]) : shortest[type]
    this.#timer = setTimeout(() => this.#set(null), time)
  }

  #set(notice: Notice | null): void {
    clearTimeout(this.#timer)
    this.current = notice
    this.#draw()
  }
}
