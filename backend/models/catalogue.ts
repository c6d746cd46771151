import { type Dirent, readdirSync, type Stats, statSync } from 'node:fs'
import path from 'node:path'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import { installationAt } from '../vts/installation.ts'
import { catalogueFolder, loadCatalogue, type ReadPlace, saveCatalogue } from './catalogue-memory.ts'
import { isModelFile, readProduct, stampOf, stemOf } from './encrypted-models.ts'
import { Icons } from './icons.ts'
import { configurationEnding, readPlainModels } from './plain-models.ts'
import { DamagedFile } from './sealed-file.ts'

/**
 * Lists the models of a VTube Studio folder, encrypted ones first. `projected` names the model folders that the runtime has
 * put there itself. Files are asked and read directly: for small ones that is several times faster than through the thread
 * pool, and nobody else waits here.
 */
export function scanCatalogue(vtsFolder: string, projected: ReadonlySet<string> = new Set()): ModelCatalogEntry[] {
  const known = loadCatalogue(vtsFolder)
  const byPath = new Map(known.map(place => [place.path, place]))
  const icons = new Icons(path.join(catalogueFolder(vtsFolder), 'icons'))
  const places = [...modelFiles(vtsFolder), ...modelFolders(vtsFolder, projected)].map(place => {
    const before = byPath.get(place.path)
    const isSame = before !== undefined && before.stamp !== '' && before.stamp === place.stampWith(before.files)
    return isSame ? before : place.read(icons)
  })
  const entries = places.flatMap(place => place.entries)
  if (places.length !== known.length || places.some((place, index) => place !== known[index])) {
    // whoever waits for the list does not wait for the disk
    setImmediate(() => {
      icons.keepOnly(entries)
      saveCatalogue(vtsFolder, places)
    })
  }
  return withOwnNames(entries)
}

/** The page asks for a model by its product name, so each name is given once: "Mochi", then "Mochi (2)". */
function withOwnNames(entries: readonly ModelCatalogEntry[]): ModelCatalogEntry[] {
  const given = new Set<string>()
  return entries.map(entry => {
    let product_name = entry.product_name
    for (let number = 2; given.has(product_name); number += 1) product_name = `${entry.product_name} (${number})`
    given.add(product_name)
    return product_name === entry.product_name ? entry : { ...entry, product_name }
  })
}

/** A model file, or the folder of a plain model. */
interface Place {
  readonly path: string
  /** The stamp that the place has now, if it still consists of the same files. */
  stampWith(files: readonly string[]): string
  read(icons: Icons): ReadPlace
}

function modelFiles(vtsFolder: string): Place[] {
  return listFolder(vtsFolder)
    .filter(isModelFile)
    .map(entry => {
      const file = path.join(vtsFolder, entry.name)
      return { path: file, stampWith: () => stampAt(file), read: icons => readModelFile(file, icons) }
    })
}

function modelFolders(vtsFolder: string, projected: ReadonlySet<string>): Place[] {
  const { models } = installationAt(vtsFolder)
  return listFolder(models)
    .filter(entry => !entry.isFile() && !projected.has(entry.name))
    .map(entry => {
      const folder = path.join(models, entry.name)
      const stampWith = (files: readonly string[]) => [folder, ...files].map(stampAt).join(' ')
      return { path: folder, stampWith, read: icons => readModelFolder(folder, stampWith, icons) }
    })
}

function readModelFolder(folder: string, stampWith: Place['stampWith'], icons: Icons): ReadPlace {
  const found = listFolder(folder)
  const names = found.map(file => file.name)
  const configurations = names.filter(name => name.endsWith(configurationEnding)).map(name => path.join(folder, name))
  // taken before the files are read: what is written meanwhile shows at the next scan
  const stamp = stampWith(configurations)
  const models = readPlainModels(folder, names)
  const pictures = models.flatMap(({ icon }) => icon ?? [])
  const stampOfAll = [stamp, ...pictures.map(stampAt)].join(' ')
  const { size, changedMs } = contentOf(folder, found)
  // The rest of a model that is being copied may come into folders below, whose changes no stamp shows
  let isFinal = Date.now() - changedMs > copyPauseMs
  const entries = models.map(({ entry, icon: file }) => {
    const facts = file ? factsAt(file) : undefined
    const icon = file && facts && icons.ofFile(file, facts)
    if (icon && !icon.isFinal) isFinal = false
    return { ...entry, size, ...(icon && { iconBase64: icon.address }) }
  })
  return { path: folder, stamp: isFinal ? stampOfAll : '', files: [...configurations, ...pictures], entries }
}

/** No copy pauses longer between two files. */
const copyPauseMs = 5000

/**
 * The size of everything in the folder, and when the last of it came. Asked to go through the folders itself, Node looks at
 * each file twice; and `path.join` would take half as long as the look.
 */
function contentOf(folder: string, found: readonly Dirent[], content = { size: 0, changedMs: 0 }): typeof content {
  for (const entry of found) {
    const place = folder + path.sep + entry.name
    if (entry.isDirectory()) contentOf(place, entriesIn(place), content)
    const facts = entry.isFile() && factsAt(place)
    if (!facts) continue
    content.size += facts.size
    content.changedMs = Math.max(content.changedMs, facts.ctimeMs)
  }
  return content
}

function readModelFile(file: string, icons: Icons): ReadPlace {
  const found = factsAt(file)
  const stamp = found ? stampOf(found) : ''
  const facts = { path: file, id: file, name: stemOf(file), size: found?.size ?? 0, source_type: 'encrypted' } as const
  try {
    return { path: file, stamp, files: [], entries: [readEncryptedModel(facts, icons)] }
  } catch (error) {
    // a file that could not be read at all is looked at again next time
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
    ...(icon && { iconBase64: icons.ofPicture(icon) }),
  }
}

function damagedEntry(facts: FileFacts, text: typeof damagedText | typeof unreadableText): ModelCatalogEntry {
  return { ...facts, product_name: facts.name, model_name: facts.name, author: '', corrupted: true, ...text }
}

const damagedText = {
  corrupt_error: '模型文件不完整或已损坏',
  corrupt_error_en: 'The model file is incomplete or damaged',
  corrupt_error_ja: 'モデルファイルが不完全か、破損しています',
} as const

const unreadableText = {
  corrupt_error: '模型文件无法读取，可能正被其他程序占用',
  corrupt_error_en: 'The model file cannot be read; another program may be using it',
  corrupt_error_ja: 'モデルファイルを読み取れません。他のプログラムが使用している可能性があります',
} as const

function stampAt(file: string): string {
  const found = factsAt(file)
  return found ? stampOf(found) : ''
}

/** A link that leads nowhere, or in a circle, must not keep the others out of the list. */
function factsAt(file: string): Stats | undefined {
  try {
    return statSync(file, { throwIfNoEntry: false })
  } catch {
    return undefined
  }
}

/** As the user's file manager sorts: "Outfit 2" before "Outfit 10". */
function listFolder(folder: string): Dirent[] {
  return entriesIn(folder).sort((a, b) => byName.compare(a.name, b.name))
}

function entriesIn(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

const byName = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true })
