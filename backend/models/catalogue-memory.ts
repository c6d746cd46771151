import { hash } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { replaceFileSync } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import { stampOf } from './encrypted-models.ts'

/** A model file or folder as the last scan saw it. */
export interface ReadPlace {
  readonly path: string
  /** By this a change shows. Empty: to be read again in any case. */
  readonly stamp: string
  /** Files that belong to the stamp beside the place itself. */
  readonly files: readonly string[]
  readonly entries: readonly ModelCatalogEntry[]
}

/** Raise it when entries are read differently than before. */
const version = 5

/** The process that stays is asked at each visit to the models, and mostly finds what it has read before. */
let lastRead = { file: '', stamp: '', places: [] as readonly ReadPlace[] }

/** What the last scan of a folder found; nothing when that is not known. */
export function loadCatalogue(vtsFolder: string): readonly ReadPlace[] {
  const file = memoryFile(vtsFolder)
  try {
    const stamp = stampOf(statSync(file))
    if (lastRead.file !== file || lastRead.stamp !== stamp) lastRead = { file, stamp, places: placesIn(file) }
    return lastRead.places
  } catch {
    return []
  }
}

function placesIn(file: string): readonly ReadPlace[] {
  const known = JSON.parse(readFileSync(file, 'latin1'))
  return known.version === version ? known.places : []
}

export function saveCatalogue(vtsFolder: string, places: readonly ReadPlace[]): void {
  try {
    replaceFileSync(memoryFile(vtsFolder), JSON.stringify({ version, places }).replace(/[^\0-\x7f]/g, escaped))
  } catch {
    // the next scan can do without it
  }
}

/** A file without Chinese letters is read ten times as fast. */
function escaped(letter: string): string {
  return `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`
}

/** All that is remembered of one VTube Studio folder. */
export function catalogueFolder(vtsFolder: string): string {
  const name = hash('sha256', path.resolve(vtsFolder)).slice(0, 16)
  return path.join(backendStateFolder(), 'catalogue', name)
}

function memoryFile(vtsFolder: string): string {
  return path.join(catalogueFolder(vtsFolder), 'models.json')
}
