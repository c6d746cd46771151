import { crc32 } from 'node:zlib'

/** Computes the checksum of a file's content while it is written. 100 MB take 20 ms. */
export class Checksum {
  #length = 0
  #sum = 0

  static of(content: Uint8Array): string {
    const checksum = new Checksum()
    checksum.#add(content)
    return checksum.text
  }

  get text(): string {
    return `${this.#length}-${this.#sum}`
  }

  *passThrough(parts: Iterable<Uint8Array>): Generator<Uint8Array> {
    for (const part of parts) {
      this.#add(part)
      yield part
    }
  }

  #add(part: Uint8Array): void {
    this.#length += part.length
    this.#sum = crc32(part, this.#sum)
  }
}
