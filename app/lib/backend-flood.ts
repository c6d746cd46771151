/** Far more than a command tells in earnest, and no burden for the page. */
const mostAtOnce = 100
const pause = 100

/** Passes items on at once and in order. Of a flood only the newest gets through after each pause. */
export class FloodGate<Item> {
  readonly #pass: (item: Item) => void
  #left = mostAtOnce
  #newest: { readonly item: Item } | null = null
  #timer: NodeJS.Timeout | undefined

  constructor(pass: (item: Item) => void) {
    this.#pass = pass
  }

  add(item: Item): void {
    this.#timer ??= setTimeout(() => this.open(), pause).unref()
    if (this.#left === 0) {
      this.#newest = { item }
    } else {
      this.#left -= 1
      this.#pass(item)
    }
  }

  /** Lets out what is held back. */
  open(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#left = mostAtOnce
    const held = this.#newest
    this.#newest = null
    if (held) this.add(held.item)
  }
}
