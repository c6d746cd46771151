import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { replaceFileSync } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'

/** A model file or folder as the last scan saw it. */
interface KnownPlace {
  readonly path: string
  /** By this a change shows. */
  readonly stamp: string
  /** Files that belong to the stamp beside the place itself. */
  readonly files: readonly string[]
}

export interface ReadPlace extends KnownPlace {
  readonly entries: readonly ModelCatalogEntry[]
}

interface KnownCatalogue {
  readonly places: readonly KnownPlace[]
  /** The whole list as JSON. */
  readonly text: Buffer
}

/** Raise it when entries are read differently than before. */
const version = 2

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

export function saveCatalogue(vtsFolder: string, places: readonly ReadPlace[], text: Buffer): void {
  const known: KnownPlace[] = places.map(({ path, stamp, files }) => ({ path, stamp, files }))
  try {
    const head = Buffer.from(`${JSON.stringify({ version, places: known })}\n`)
    replaceFileSync(memoryFile(vtsFolder), Buffer.concat([head, text]))
  } catch {
    // the next scan can do without it
  }
}

function memoryFile(vtsFolder: string): string {
  const name = createHash('sha256').update(path.resolve(vtsFolder)).digest('hex').slice(0, 16)
  return path.join(backendStateFolder(), 'catalogue', `${name}.txt`)
}
