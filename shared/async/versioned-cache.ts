/**
 * Caches a value by name until its version changes. For files, the version is the time of the last change and the size.
 * Simultaneous callers share one read.
 */
export class VersionedCache<Value> {
  readonly #known = new Map<string, { readonly version: string; readonly value: Promise<Value> }>()

  get(name: string, version: string, read: () => Promise<Value>): Promise<Value> {
    const known = this.#known.get(name)
    if (known?.version === version) return known.value
    const entry = { version, value: read() }
    this.#known.set(name, entry)
    // Remove a failed read, so that the next call tries again
    entry.value.catch(() => this.#known.get(name) === entry && this.#known.delete(name))
    return entry.value
  }
}
