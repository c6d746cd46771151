import { type Dirent, lstatSync, readdirSync, type Stats, statSync } from 'node:fs'
import path from 'node:path'
import { entriesInSync, existsIfReadable, isMissing } from '../../platform/file-lookup.ts'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import { type Text, textMembers } from '../../shared/text.ts'
import { installationAt } from '../vts/installation.ts'
import { isModelFile, readProduct, stampOf, stemOf } from './encrypted-models.ts'
import { Icons } from './icons.ts'
import { configurationExtension, readPlainModels } from './plain-models.ts'
import { loadScanCache, type ScannedSource, saveScanCache, scanCacheFolder } from './scan-cache.ts'
import { DamagedFile } from './sealed-file.ts'
import { checkVtsFolderExists } from './vts-folder.ts'

/**
 * Lists the models of a VTube Studio folder, encrypted ones first. `projected` names the model folders that the runtime
 * has created there. Throws when the folder is missing or can't be read. Reads synchronously: for small files that is
 * several times faster than Node's thread pool.
 */
export function scanModels(vtsFolder: string, projected: ReadonlySet<string> = new Set()): ModelCatalogEntry[] {
  const known = loadScanCache(vtsFolder)
  const byPath = new Map(known.map(source => [source.path, source]))
  const icons = new Icons(path.join(scanCacheFolder(vtsFolder), 'icons'))
  const sources = [...modelFiles(vtsFolder), ...modelFolders(vtsFolder, projected)].map(source => {
    const before = byPath.get(source.path)
    const isSame = before !== undefined && before.stamp !== '' && before.stamp === source.stampWith(before.files)
    if (isSame) return before
    const found = source.read(icons)
    if (!found) return { path: source.path, stamp: '', files: [], entries: before?.entries ?? [] }
    const entriesBefore = (before ? [before] : known).flatMap(({ entries }) => entries)
    return { ...found, entries: found.entries.map(entry => withPlaces(entry, entriesBefore)) }
  })
  const entries = sources.flatMap(source => source.entries)
  const oldestFirst = inOrderOf(known, sources)
  if (sources.length !== known.length || oldestFirst.some((source, index) => source !== known[index])) {
    // Return the list first, and save the cache afterwards
    setImmediate(() => {
      icons.deleteUnused(entries)
      saveScanCache(vtsFolder, oldestFirst)
    })
  }
  return withUniqueNames(
    entries,
    oldestFirst.flatMap(source => source.entries),
  )
}

/** Sorts the sources as earlier scans have found them, which the cache remembers. New ones come last. */
function inOrderOf(known: readonly ScannedSource[], sources: readonly ScannedSource[]): ScannedSource[] {
  const positions = new Map(known.map((source, index) => [source.path, index]))
  const positionOf = (source: ScannedSource) => positions.get(source.path) ?? known.length
  return sources.toSorted((one, other) => positionOf(one) - positionOf(other))
}

/** Adds where a model was before it was moved or renamed. A running VTube Studio still looks for it there. */
function withPlaces(entry: ModelCatalogEntry, known: readonly ModelCatalogEntry[]): ModelCatalogEntry {
  const isSame = ({ id, path: place }: ModelCatalogEntry) =>
    id === entry.id && (place === entry.path || !existsIfReadable(place))
  const before = known.find(isSame)
  if (!before) return entry
  const { path: place, places } = before
  if (place === entry.path) return places ? { ...entry, places } : entry
  const since = factsAt(path.dirname(entry.path))?.ctimeMs ?? Date.now()
  return { ...entry, places: [...(places ?? [{ path: place, since: 0 }]), { path: entry.path, since }] }
}

/**
 * Makes product names unique, since the page asks for a model by its product name: "Mochi", "Mochi (2)". The model that
 * was there first keeps the plain name.
 */
function withUniqueNames(
  entries: readonly ModelCatalogEntry[],
  oldestFirst: readonly ModelCatalogEntry[],
): ModelCatalogEntry[] {
  const given = new Set<string>()
  const renamed = new Map<ModelCatalogEntry, ModelCatalogEntry>()
  for (const entry of oldestFirst) {
    let product_name = entry.product_name
    for (let number = 2; given.has(product_name); number += 1) product_name = `${entry.product_name} (${number})`
    given.add(product_name)
    if (product_name !== entry.product_name) renamed.set(entry, { ...entry, product_name })
  }
  return entries.map(entry => renamed.get(entry) ?? entry)
}

/** A model file, or the folder of an unencrypted model. */
interface ModelSource {
  readonly path: string
  /** Returns the current stamp, on the assumption that `files` still belong to it. */
  stampWith(files: readonly string[]): string
  /** Null when the system refuses: the list then keeps what the last scan found. */
  read(icons: Icons): ScannedSource | null
}

function modelFiles(vtsFolder: string): ModelSource[] {
  if (vtsFolder === '') return []
  const entries = entriesInSync(vtsFolder)
  if (entries.length === 0) checkVtsFolderExists(vtsFolder)
  return sorted(entries)
    .filter(isModelFile)
    .map(entry => {
      const file = path.join(vtsFolder, entry.name)
      return { path: file, stampWith: () => stampAt(file), read: icons => readModelFile(file, icons) }
    })
}

function modelFolders(vtsFolder: string, projected: ReadonlySet<string>): ModelSource[] {
  const { models } = installationAt(vtsFolder)
  const entries = entriesInSync(models)
  // Users move this folder to another disk and leave a link, which leads nowhere while that disk is disconnected
  if (entries.length === 0 && lstatSync(models, { throwIfNoEntry: false })) checkVtsFolderExists(models)
  return sorted(entries)
    .filter(entry => !entry.isFile() && !projected.has(entry.name))
    .map(entry => {
      const folder = path.join(models, entry.name)
      const stampWith = (files: readonly string[]) => [folder, ...files].map(stampAt).join(' ')
      return { path: folder, stampWith, read: icons => readModelFolder(folder, stampWith, icons) }
    })
}

function readModelFolder(folder: string, stampWith: ModelSource['stampWith'], icons: Icons): ScannedSource | null {
  const found = entriesIn(folder)
  if (!found) return null
  const names = sorted(found).map(file => file.name)
  const configurations = names
    .filter(name => name.endsWith(configurationExtension))
    .map(name => path.join(folder, name))
  // Take the stamp before reading, so that the next scan notices a change made meanwhile
  const stamp = stampWith(configurations)
  const models = readPlainModels(folder, names)
  const pictures = models.flatMap(({ icon }) => icon ?? [])
  const stampOfAll = [stamp, ...pictures.map(stampAt)].join(' ')
  const { size, changedMs } = sizeAndChangeOf(folder, found)
  // Files in subfolders don't change the stamp, and a model that is being copied may still get some
  let isFinal = Date.now() - changedMs > copyPauseMs && models.every(({ isRead }) => isRead)
  const entries = models.map(({ entry, icon: file }) => {
    const facts = file ? factsAt(file) : undefined
    const icon = file && facts && icons.ofFile(file, facts)
    if (icon && !icon.isFinal) isFinal = false
    return { ...entry, size, ...(icon && { iconBase64: icon.address }) }
  })
  return { path: folder, stamp: isFinal ? stampOfAll : '', files: [...configurations, ...pictures], entries }
}

/** Milliseconds without a new file after which a model counts as completely copied. */
const copyPauseMs = 5000

/**
 * Adds up the size of all files below a folder, and finds the latest change. Faster than a recursive `readdir`, which
 * looks at each file twice, and than `path.join`.
 */
function sizeAndChangeOf(
  folder: string,
  found: readonly Dirent[],
  content = { size: 0, changedMs: 0 },
): typeof content {
  for (const entry of found) {
    const source = folder + path.sep + entry.name
    if (entry.isDirectory()) sizeAndChangeOf(source, entriesIn(source) ?? [], content)
    const facts = entry.isFile() && factsAt(source)
    if (!facts) continue
    content.size += facts.size
    content.changedMs = Math.max(content.changedMs, facts.ctimeMs)
  }
  return content
}

function readModelFile(file: string, icons: Icons): ScannedSource {
  const found = factsAt(file)
  const stamp = found ? stampOf(found) : ''
  const facts = { path: file, id: file, name: stemOf(file), size: found?.size ?? 0, source_type: 'encrypted' } as const
  try {
    return { path: file, stamp, files: [], entries: [readEncryptedModel(facts, icons)] }
  } catch (error) {
    // An unreadable file gets no stamp, so the next scan reads it again
    const [keptStamp, text] = error instanceof DamagedFile ? [stamp, damagedText] : ['', unreadableText]
    return { path: file, stamp: keptStamp, files: [], entries: [damagedEntry(facts, text)] }
  }
}

type FileFacts = Pick<ModelCatalogEntry, 'path' | 'id' | 'name' | 'size' | 'source_type'>

function readEncryptedModel(facts: FileFacts, icons: Icons): ModelCatalogEntry {
  const { icon, ...metadata } = readProduct(facts.path)
  return {
    ...facts,
    product_name: metadata.product_name || facts.name,
    model_name: metadata.model_name || facts.name,
    author: metadata.author,
    is_free: metadata.is_free,
    metadata,
    ...(icon && { iconBase64: icons.ofDataUrl(icon) }),
  }
}

function damagedEntry(facts: FileFacts, text: Text): ModelCatalogEntry {
  const { name } = facts
  const reason = textMembers('corrupt_error', text)
  return { ...facts, product_name: name, model_name: name, author: '', corrupted: true, ...reason }
}

const damagedText: Text = {
  zh: '模型文件不完整或已损坏',
  en: 'The model file is incomplete or damaged',
  ja: 'モデルファイルが不完全か、破損しています',
}

const unreadableText: Text = {
  zh: '模型文件无法读取，可能正被其他程序占用',
  en: 'The model file cannot be read; another program may be using it',
  ja: 'モデルファイルを読み取れません。他のプログラムが使用している可能性があります',
}

function stampAt(file: string): string {
  const found = factsAt(file)
  return found ? stampOf(found) : ''
}

/** Returns a file's size and times. Undefined also for a broken or circular link, which must not stop the scan. */
function factsAt(file: string): Stats | undefined {
  try {
    return statSync(file, { throwIfNoEntry: false })
  } catch {
    return undefined
  }
}

/** Sorts names like the user's file manager: "Outfit 2" before "Outfit 10". */
function sorted(entries: readonly Dirent[]): Dirent[] {
  return entries.toSorted((a, b) => byName.compare(a.name, b.name))
}

/** Null when the system refuses. Doesn't retry: with a thousand folders the scan would take too long. */
function entriesIn(folder: string): Dirent[] | null {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch (error) {
    return isMissing(error) ? [] : null
  }
}

const byName = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true })
