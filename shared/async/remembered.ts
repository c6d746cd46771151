/**
 * Keeps what costs time to read, for each thing by its name, until its version is another one. A file's version is the
 * time of its last change with its size. Callers who ask at the same moment share one reading.
 */
export class Remembered<Value> {
  readonly #known = new Map<string, { readonly version: string; readonly value: Promise<Value> }>()

  get(name: string, version: string, read: () => Promise<Value>): Promise<Value> {
    const known = this.#known.get(name)
    if (known?.version === version) return known.value
    const entry = { version, value: read() }
    this.#known.set(name, entry)
    // What could not be read is tried again the next time
    entry.value.catch(() => this.#known.get(name) === entry && this.#known.delete(name))
    return entry.value
  }
}
