import { pathToFileURL } from 'node:url'
import type { ReadPlace } from './catalogue-memory.ts'
import { pictureAsItIs, smallPicture } from './small-picture.ts'

export interface IconPicture {
  /** Usable as an image source; empty when there is no such file. */
  readonly address: string
  /** Names the file and its state; empty when the picture is still to be made small. */
  readonly source: string
}

export const noPicture: IconPicture = { address: '', source: '' }

/**
 * Makes icons small, each of them once. That takes some hundredths of a second for each, so of many new ones the list
 * waits only for the first: the others are shown from their own files until the next scans come to them.
 */
export class SmallPictures {
  readonly #made: ReadonlyMap<string, string>
  readonly #deadline = performance.now() + 1000

  constructor(before: readonly ReadPlace[]) {
    const pictures = before.flatMap(({ entries, pictures }) =>
      pictures.map((source, index) => [source, entries[index]?.iconBase64 ?? ''] as const),
    )
    this.#made = new Map(pictures.filter(([source]) => source !== ''))
  }

  /** `stamp` tells the state of the file; empty when there is none. */
  of(file: string, stamp: string): IconPicture {
    if (stamp === '') return noPicture
    const source = `${file} ${stamp}`
    const made = this.#made.get(source) ?? pictureAsItIs(file)
    if (made) return { address: made, source }
    const ownFile = pathToFileURL(file).href
    if (performance.now() > this.#deadline) return { address: ownFile, source: '' }
    return { address: smallPicture(file) ?? ownFile, source }
  }
}
