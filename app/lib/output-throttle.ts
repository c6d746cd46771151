/** More items than a backend command normally prints, and still little work for the page. */
const maxItems = 100
const intervalMs = 100

/** Lets at most 100 items through in 100 ms. Of any others, only the newest follows. */
export class OutputThrottle<Item> {
  readonly #pass: (item: Item) => void
  #left = maxItems
  #newest: { readonly item: Item } | null = null
  #timer: NodeJS.Timeout | undefined

  constructor(pass: (item: Item) => void) {
    this.#pass = pass
  }

  add(item: Item): void {
    this.#timer ??= setTimeout(() => this.flush(), intervalMs).unref()
    if (this.#left === 0) {
      this.#newest = { item }
    } else {
      this.#left -= 1
      this.#pass(item)
    }
  }

  /** Passes on the newest item, which the throttle may still hold back. */
  flush(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#left = maxItems
    const newest = this.#newest
    this.#newest = null
    if (newest) this.add(newest.item)
  }
}
