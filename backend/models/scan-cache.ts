import { hash } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { replaceFileSync } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import { stampOf } from './encrypted-models.ts'

/** A model file or folder, with the models that the last scan found in it. */
export interface ScannedSource {
  readonly path: string
  /** Changes when the files change. Empty if the next scan must read the files again. */
  readonly stamp: string
  /** More files whose size and time are part of the stamp. */
  readonly files: readonly string[]
  readonly entries: readonly ModelCatalogEntry[]
}

/** Raise it when a scan reads entries differently than before. */
const version = 5

/** Cache of the file's content: the resident backend is asked at each visit to the models page. */
let cachedFile = { file: '', stamp: '', places: [] as readonly ScannedSource[] }

/** Returns what the last scan of a folder found; an empty list if the file is missing or damaged. */
export function loadScanCache(vtsFolder: string): readonly ScannedSource[] {
  const file = cacheFile(vtsFolder)
  try {
    const stamp = stampOf(statSync(file))
    if (cachedFile.file !== file || cachedFile.stamp !== stamp) cachedFile = { file, stamp, places: sourcesIn(file) }
    return cachedFile.places
  } catch {
    return []
  }
}

function sourcesIn(file: string): readonly ScannedSource[] {
  const known = JSON.parse(readFileSync(file, 'latin1'))
  return known.version === version ? known.places : []
}

export function saveScanCache(vtsFolder: string, places: readonly ScannedSource[]): void {
  try {
    replaceFileSync(cacheFile(vtsFolder), JSON.stringify({ version, places }).replace(/[^\0-\x7f]/g, escaped))
  } catch {
    // The next scan reads all models again
  }
}

/** Escapes non-ASCII characters: Node reads an ASCII file ten times as fast. */
function escaped(letter: string): string {
  return `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`
}

/** Folder of the scan cache and the icons for one VTube Studio folder. */
export function scanCacheFolder(vtsFolder: string): string {
  const name = hash('sha256', path.resolve(vtsFolder)).slice(0, 16)
  return path.join(backendStateFolder(), 'catalogue', name)
}

function cacheFile(vtsFolder: string): string {
  return path.join(scanCacheFolder(vtsFolder), 'models.json')
}
