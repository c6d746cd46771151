import { hash } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync, type Stats, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import { stampOf } from './encrypted-models.ts'
import { isSmall, smallImage } from './small-image.ts'

export interface Icon {
  readonly address: string
  /** False while the image has not been shrunk yet. */
  readonly isFinal: boolean
}

/**
 * Provides the icons of the model list as URLs of small image files, which the page loads when a card comes into view.
 * Embedded images would make the list too large.
 */
export class Icons {
  readonly #folder: string
  /**
   * After this time icons are no longer shrunk, since the page waits for the list. The next scan shrinks the others.
   */
  readonly #deadline = performance.now() + 1000

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Returns the icon for an image file. The URL contains the file's stamp, so that a changed image gets a new URL. */
  ofFile(file: string, facts: Stats): Icon {
    const address = addressOf(file, stampOf(facts))
    const final = (small: string | null) => ({ address: small ?? address, isFinal: true })
    if (isSmall(facts)) return final(null)
    const copy = `${digestOf(address)}.png`
    const known = this.#find(copy)
    if (known || performance.now() < this.#deadline) return final(known ?? this.#store(copy, smallImage(file)))
    return { address, isFinal: false }
  }

  /** Writes an image from a data URL to a file and returns the file's URL, or the data URL itself if writing fails. */
  ofDataUrl(dataUrl: string): string {
    const name = `${digestOf(dataUrl)}.${/^data:image\/(\w+)/.exec(dataUrl)?.[1]}`
    return this.#find(name) ?? this.#store(name, dataUrl) ?? dataUrl
  }

  /** Deletes icon files that no entry uses. Files younger than an hour may belong to a scan that is still running. */
  deleteUnused(entries: readonly ModelCatalogEntry[]): void {
    const shown = new Set(entries.map(({ iconBase64 = '' }) => iconBase64))
    const isOld = (file: string) => Date.now() - statSync(file).mtimeMs > 60 * 60_000
    try {
      const files = readdirSync(this.#folder).map(name => path.join(this.#folder, name))
      for (const file of files) if (!shown.has(addressOf(file)) && isOld(file)) rmSync(file)
    } catch {
      // Unused files only cost disk space
    }
  }

  /**
   * Returns the URL of an existing icon file. Null when the file is missing, unreadable or empty: its writer was
   * killed.
   */
  #find(name: string): string | null {
    const file = path.join(this.#folder, name)
    try {
      return statSync(file).size > 0 ? addressOf(file) : null
    } catch {
      return null
    }
  }

  #store(name: string, dataUrl: string | null): string | null {
    if (!dataUrl) return null
    const file = path.join(this.#folder, name)
    try {
      mkdirSync(this.#folder, { recursive: true })
      writeFileSync(file, dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64')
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
