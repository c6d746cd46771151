import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { replaceFileSync } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import type { CatalogueEntry } from './catalogue.ts'

/** What the last scan found in one place, and the stamp by which a change shows. */
export interface KnownPlace {
  readonly path: string
  readonly stamp: string
  /** Files that belong to the stamp beside the place itself. */
  readonly files: readonly string[]
  readonly entries: readonly CatalogueEntry[]
}

/** Raise it when entries are read differently than before. */
const version = 1

/**
 * The file has one line of JSON, then all icons as one text. Parsing them with the rest would take longer than reading
 * the models again.
 */
export function loadKnownPlaces(vtsFolder: string): ReadonlyMap<string, KnownPlace> {
  try {
    const content = readFileSync(memoryFile(vtsFolder), 'latin1')
    const lineEnd = content.indexOf('\n')
    const head = JSON.parse(Buffer.from(content.slice(0, lineEnd), 'latin1').toString('utf8')) as StoredHead
    if (head.version !== version) return new Map()
    let position = lineEnd + 1
    const withIcon = ({ iconLength, ...entry }: StoredEntry): CatalogueEntry => {
      if (!iconLength) return entry
      position += iconLength
      return { ...entry, iconBase64: content.slice(position - iconLength, position) }
    }
    return new Map(head.places.map(place => [place.path, { ...place, entries: place.entries.map(withIcon) }]))
  } catch {
    return new Map()
  }
}

export function saveKnownPlaces(vtsFolder: string, places: readonly KnownPlace[]): void {
  const icons: string[] = []
  const withoutIcon = ({ iconBase64 = '', ...entry }: CatalogueEntry): StoredEntry => {
    icons.push(iconBase64)
    return { ...entry, iconLength: iconBase64.length }
  }
  const stored = places.map(place => ({ ...place, entries: place.entries.map(withoutIcon) }))
  const head: StoredHead = { version, places: stored }
  try {
    const content = [Buffer.from(`${JSON.stringify(head)}\n`), Buffer.from(icons.join(''), 'latin1')]
    replaceFileSync(memoryFile(vtsFolder), Buffer.concat(content))
  } catch {
    // the next scan can do without it
  }
}

type StoredEntry = Omit<CatalogueEntry, 'iconBase64'> & { readonly iconLength: number }

interface StoredHead {
  readonly version: number
  readonly places: readonly (Omit<KnownPlace, 'entries'> & { readonly entries: readonly StoredEntry[] })[]
}

function memoryFile(vtsFolder: string): string {
  const name = createHash('sha256').update(path.resolve(vtsFolder)).digest('hex').slice(0, 16)
  return path.join(backendStateFolder(), 'catalogue', `${name}.txt`)
}
