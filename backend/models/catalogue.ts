import { readdirSync, type Stats, statSync } from 'node:fs'
import path from 'node:path'
import type { ModelCatalogEntry } from '../../shared/model-catalog.ts'
import { spacedJson } from '../output.ts'
import { installationAt } from '../vts/installation.ts'
import { loadCatalogue, placesOf, type ReadPlace, saveCatalogue } from './catalogue-memory.ts'
import { isModelFile, readProduct, stampOf, stemOf } from './encrypted-models.ts'
import { configurationEnding, readPlainModels } from './plain-models.ts'
import { DamagedFile } from './sealed-file.ts'
import { noPicture, SmallPictures } from './small-pictures.ts'

/** Lists the models of a VTube Studio folder, encrypted ones first. */
export function scanCatalogue(vtsFolder: string, projected?: ReadonlySet<string>): ModelCatalogEntry[] {
  return JSON.parse(catalogueText(vtsFolder, projected).toString())
}

/**
 * The same list as JSON. While no model has changed the text of the last scan serves as it is: reading a thousand icons
 * costs little, carrying them through objects a lot. `projected` names the model folders that the runtime has put there
 * itself. Files are asked and read directly: for small ones that is several times faster than through the thread pool,
 * and nobody else waits here.
 */
export function catalogueText(vtsFolder: string, projected: ReadonlySet<string> = new Set()): Buffer {
  const found = [...modelFiles(vtsFolder), ...modelFolders(vtsFolder, projected)]
  const known = loadCatalogue(vtsFolder)
  const isSame = (place: Place, before: Pick<ReadPlace, 'path' | 'stamp' | 'files'> | undefined) =>
    before?.path === place.path && before.stamp !== '' && before.stamp === place.stampWith(before.files)
  const isAsBefore = known?.places.length === found.length
  if (isAsBefore && found.every((place, index) => isSame(place, known.places[index]))) return known.text

  const before = known ? placesOf(known) : []
  const byPath = new Map(before.map(place => [place.path, place]))
  const pictures = new SmallPictures(before)
  const places = found.map(place => {
    const earlier = byPath.get(place.path)
    return earlier && isSame(place, earlier) ? earlier : place.read(pictures)
  })
  const entries = withOwnNames(places.flatMap(place => place.entries))
  const text = Buffer.from(`[${entries.map(entryText).join(', ')}]`)
  saveCatalogue(vtsFolder, places, text)
  return text
}

/** Icons are data addresses, which stand in JSON as they are; going through millions of their letters takes longest. */
function entryText({ iconBase64, ...entry }: ModelCatalogEntry): string {
  const text = spacedJson(entry)
  return iconBase64 ? `${text.slice(0, -1)}, "iconBase64": "${iconBase64}"}` : text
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
  read(pictures: SmallPictures): ReadPlace
}

function modelFiles(vtsFolder: string): Place[] {
  return listFolder(vtsFolder)
    .filter(isModelFile)
    .map(entry => {
      const file = path.join(vtsFolder, entry.name)
      return { path: file, stampWith: () => stampAt(file), read: () => readModelFile(file) }
    })
}

function modelFolders(vtsFolder: string, projected: ReadonlySet<string>): Place[] {
  const { models } = installationAt(vtsFolder)
  return listFolder(models)
    .filter(entry => !entry.isFile() && !projected.has(entry.name))
    .map(entry => {
      const folder = path.join(models, entry.name)
      const stampWith = (files: readonly string[]) => [folder, ...files].map(stampAt).join(' ')
      return { path: folder, stampWith, read: pictures => readModelFolder(folder, stampWith, pictures) }
    })
}

function readModelFolder(folder: string, stampWith: Place['stampWith'], pictures: SmallPictures): ReadPlace {
  const names = listFolder(folder).map(file => file.name)
  const configurations = names.filter(name => name.endsWith(configurationEnding)).map(name => path.join(folder, name))
  // taken before the files are read: what is written meanwhile shows at the next scan
  const stamp = stampWith(configurations)
  const models = readPlainModels(folder, names)
  const icons = models.flatMap(({ icon }) => icon ?? [])
  const stampOfAll = [stamp, ...icons.map(stampAt)].join(' ')
  const size = sizeOf(folder)
  const made = models.map(({ icon }) => (icon ? pictures.of(icon, stampAt(icon)) : noPicture))
  return {
    path: folder,
    stamp: made.some(({ address, source }) => address !== '' && source === '') ? '' : stampOfAll,
    files: [...configurations, ...icons],
    pictures: made.map(({ source }) => source),
    entries: models.map(({ entry }, index) => {
      const address = made[index]?.address
      return { ...entry, size, ...(address && { iconBase64: address }) }
    }),
  }
}

/** Of everything in the folder. */
function sizeOf(folder: string): number {
  return listFolder(folder, true)
    .filter(entry => entry.isFile())
    .reduce((total, { parentPath, name }) => total + (factsAt(path.join(parentPath, name))?.size ?? 0), 0)
}

function readModelFile(file: string): ReadPlace {
  const stamp = stampAt(file)
  try {
    return { path: file, stamp, files: [], pictures: [''], entries: [readEncryptedModel(file)] }
  } catch (error) {
    // a file that could not be read at all is looked at again next time
    const [keptStamp, text] = error instanceof DamagedFile ? [stamp, damagedText] : ['', unreadableText]
    return { path: file, stamp: keptStamp, files: [], pictures: [''], entries: [damagedEntry(file, text)] }
  }
}

function readEncryptedModel(file: string): ModelCatalogEntry {
  const { icon, ...metadata } = readProduct(file)
  const facts = factsOf(file)
  return {
    ...facts,
    product_name: metadata.product_name || facts.name,
    model_name: metadata.model_name || facts.name,
    author: metadata.author,
    is_free: metadata.is_free,
    metadata,
    ...(icon && { iconBase64: icon }),
  }
}

function damagedEntry(file: string, text: typeof damagedText | typeof unreadableText): ModelCatalogEntry {
  const facts = factsOf(file)
  return { ...facts, product_name: facts.name, model_name: facts.name, author: '', corrupted: true, ...text }
}

function factsOf(file: string) {
  const size = factsAt(file)?.size ?? 0
  return { path: file, id: file, name: stemOf(file), size, source_type: 'encrypted' } as const
}

const damagedText = {
  corrupt_error: '模型文件不完整或已损坏',
  corrupt_error_en: 'The model file is incomplete or damaged',
} as const

const unreadableText = {
  corrupt_error: '模型文件无法读取，可能正被其他程序占用',
  corrupt_error_en: 'The model file cannot be read; another program may be using it',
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

function listFolder(folder: string, recursive = false) {
  try {
    return readdirSync(folder, { withFileTypes: true, recursive }).sort((a, b) => byName.compare(a.name, b.name))
  } catch {
    return []
  }
}

/** As the user's file manager sorts: "Outfit 2" before "Outfit 10". */
const byName = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true })
