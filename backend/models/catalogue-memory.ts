import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { replaceFileSync } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'

/** A model file or folder as the last scan saw it. */
interface KnownPlace {
  readonly path: string
  /** By this a change shows. Empty: to be read again in any case. */
  readonly stamp: string
  /** Files that belong to the stamp beside the place itself. */
  readonly files: readonly string[]
  /** For each entry what its icon was made from, or an empty text. */
  readonly pictures: readonly string[]
}

export interface ReadPlace extends KnownPlace {
  readonly entries: readonly ModelCatalogEntry[]
}

interface KnownCatalogue {
  readonly places: readonly StoredPlace[]
  /** The whole list as JSON. */
  readonly text: Buffer
}

interface StoredPlace extends KnownPlace {
  /** For each entry its own product name; in the list some have a number, so that no two are equal. */
  readonly names: readonly string[]
}

/** Raise it when entries are read differently than before. */
const version = 3

/** What the last scan of a folder found, or null. The file has the places on its first line, then the list. */
export function loadCatalogue(vtsFolder: string): KnownCatalogue | null {
  try {
    const content = readFileSync(memoryFile(vtsFolder))
    const lineEnd = content.indexOf('\n')
    const head = JSON.parse(content.subarray(0, lineEnd).toString())
    return head.version === version ? { places: head.places, text: content.subarray(lineEnd + 1) } : null
  } catch {
    return null
  }
}

/** The places with their entries as they were read; none when the list is damaged. */
export function placesOf({ places, text }: KnownCatalogue): ReadPlace[] {
  try {
    const entries: readonly ModelCatalogEntry[] = JSON.parse(text.toString())
    let next = 0
    return places.map(({ names, ...place }) => {
      const own = entries.slice(next, next + names.length)
      next += names.length
      return { ...place, entries: own.map((entry, index) => ({ ...entry, product_name: names[index] ?? '' })) }
    })
  } catch {
    return []
  }
}

export function saveCatalogue(vtsFolder: string, places: readonly ReadPlace[], text: Buffer): void {
  const stored = places.map(({ entries, ...place }): StoredPlace => {
    return { ...place, names: entries.map(entry => entry.product_name) }
  })
  try {
    const head = Buffer.from(`${JSON.stringify({ version, places: stored })}\n`)
    replaceFileSync(memoryFile(vtsFolder), Buffer.concat([head, text]))
  } catch {
    // the next scan can do without it
  }
}

function memoryFile(vtsFolder: string): string {
  const name = createHash('sha256').update(path.resolve(vtsFolder)).digest('hex').slice(0, 16)
  return path.join(backendStateFolder(), 'catalogue', `${name}.txt`)
}
