import { hash } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync, type Stats, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import { stampOf } from './encrypted-models.ts'
import { isSmall, smallPicture } from './small-picture.ts'

export interface Icon {
  readonly address: string
  /** False while the picture is still to be made small. */
  readonly isFinal: boolean
}

/**
 * Gives each icon of a catalogue as the address of a file, which the page loads when its card comes into view: a list that
 * carried a thousand pictures would take longer than all the rest. What is no small file already gets one here.
 */
export class Icons {
  readonly #folder: string
  /** Making a picture small takes some hundredths of a second, so of many the list waits only for the first. */
  readonly #deadline = performance.now() + 1000

  constructor(folder: string) {
    this.#folder = folder
  }

  /** The file's state is a part of the address, so that a new picture has a new one. */
  ofFile(file: string, facts: Stats): Icon {
    const address = addressOf(file, stampOf(facts))
    const final = (small: string | null) => ({ address: small ?? address, isFinal: true })
    if (isSmall(facts)) return final(null)
    const copy = `${digestOf(address)}.png`
    const known = this.#find(copy)
    if (known || performance.now() < this.#deadline) return final(known ?? this.#keep(copy, smallPicture(file)))
    return { address, isFinal: false }
  }

  /** For a picture that is a data address; it stays one where no file can be written. */
  ofPicture(picture: string): string {
    const name = `${digestOf(picture)}.${/^data:image\/(\w+)/.exec(picture)?.[1]}`
    return this.#find(name) ?? this.#keep(name, picture) ?? picture
  }

  /** Removes the files that no entry shows any more. A new one may belong to another scan, which goes on. */
  keepOnly(entries: readonly ModelCatalogEntry[]): void {
    const shown = new Set(entries.map(({ iconBase64 = '' }) => iconBase64))
    const isOld = (file: string) => Date.now() - statSync(file).mtimeMs > 60 * 60_000
    try {
      const files = readdirSync(this.#folder).map(name => path.join(this.#folder, name))
      for (const file of files) if (!shown.has(addressOf(file)) && isOld(file)) rmSync(file)
    } catch {
      // they cost room and nothing else
    }
  }

  /** A file without content is one whose writer was ended. */
  #find(name: string): string | null {
    const file = path.join(this.#folder, name)
    return statSync(file, { throwIfNoEntry: false })?.size ? addressOf(file) : null
  }

  #keep(name: string, picture: string | null): string | null {
    if (!picture) return null
    const file = path.join(this.#folder, name)
    try {
      mkdirSync(this.#folder, { recursive: true })
      writeFileSync(file, picture.slice(picture.indexOf(',') + 1), 'base64')
      return addressOf(file)
    } catch {
      return null
    }
  }
}

function addressOf(file: string, stamp = ''): string {
  const address = pathToFileURL(file)
  address.search = stamp
  return address.href
}

function digestOf(text: string): string {
  return hash('sha256', text)
}
