import type { Dirent } from 'node:fs'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { entriesBelow, entriesIn, statIfThere } from '../../platform/file-lookup.ts'
import { isPlainFileName, replaceFile } from '../../platform/files.ts'
import { textOf, type UnknownRecord } from '../../shared/records.ts'
import { isModelOrItemFile } from '../assets/file-kinds.ts'
import { DamagedFile, readDescription, readEntries, type SealedEntry, seal } from './sealed-file.ts'
import { checkVtsFolderExists } from './vts-folder.ts'

/** The readable part of a model file, which needs no decryption. */
export interface ProductData {
  readonly product_name: string
  /** The model's name in VTube Studio. */
  readonly model_name: string
  readonly author: string
  readonly is_free: boolean
  /** A small image as a data URL, or an empty text. */
  readonly icon: string
}

const modelExtension = '.dat'

/** Lists the encrypted models of a VTube Studio folder by name. Throws when the folder is missing or can't be read. */
export async function findModelFiles(vtsFolder: string): Promise<string[]> {
  if (vtsFolder === '') return []
  const entries = await entriesIn(vtsFolder)
  if (entries.length === 0) checkVtsFolderExists(vtsFolder)
  const names = entries.filter(isModelFile).map(({ name }) => name)
  return names.sort().map(name => path.join(vtsFolder, name))
}

export function isModelFile(entry: Dirent): boolean {
  return !entry.isDirectory() && entry.name.toLowerCase().endsWith(modelExtension) && isPlainFileName(entry.name)
}

/**
 * Returns the name of a model file without its extension. It names the model in the cache, on the drive and in VTube
 * Studio's folder.
 */
export function stemOf(file: string): string {
  return path.basename(file).slice(0, -modelExtension.length)
}

/** Returns the stems of all model files that the launcher shows under this name. */
export async function findNamedModels(vtsFolder: string, name: string): Promise<string[]> {
  const files = await findModelFiles(vtsFolder)
  return files.filter(file => namesOf(file).includes(name.trim())).map(stemOf)
}

function namesOf(file: string): string[] {
  try {
    const { product_name, model_name } = readProduct(file)
    return [stemOf(file), product_name.trim(), model_name.trim()]
  } catch {
    return [stemOf(file)]
  }
}

/** Encrypts a VTube Studio model folder into a model file. */
export async function writeEncryptedModel(
  folder: string,
  product: ProductData,
  file: string,
  read: (folder: string) => Promise<readonly SealedEntry[]> = readFolder,
): Promise<void> {
  await replaceFile(file, seal(product, await read(folder)))
}

/** Reads the product data of a model file. Throws `DamagedFile` when they are damaged. */
export function readProduct(file: string): ProductData {
  return productOf(readDescription(file))
}

/** Like `readProduct`, but null when the product data are damaged. */
export function readProductIfKnown(file: string): ProductData | null {
  try {
    return readProduct(file)
  } catch (error) {
    if (error instanceof DamagedFile) return null
    throw error
  }
}

/** Decrypts the whole model file. False when any part is damaged. */
export function isIntact(file: string): boolean {
  try {
    checkModel(file)
    return true
  } catch (error) {
    if (error instanceof DamagedFile) return false
    throw error
  }
}

/** Decrypts the whole model file, and throws `DamagedFile` when any part is damaged. */
export function checkModel(file: string): void {
  for (const entry of readModel(file)) void entry
}

interface ModelEntry extends SealedEntry {
  readonly content: Buffer
}

/**
 * Decrypts the files of a model, without those that don't belong to a Live2D model. Throws `DamagedFile` for a path
 * outside the model's folder, a removed file, no files at all, or too many files.
 */
export function* readModel(file: string): Generator<ModelEntry> {
  let count = 0
  for (const { path: name, content } of readEntries(file)) {
    if (!name.split('/').every(isPlainFileName)) throw new DamagedFile('The model names a place outside its folder')
    if (content === null) throw new DamagedFile('The model removes a file')
    if (!isModelOrItemFile(name)) continue
    count += 1
    if (count > maxFiles) throw new DamagedFile('The model has too many files')
    yield { path: name, content }
  }
  if (count === 0) throw new DamagedFile('The model has no files')
}
const maxFiles = 20_000

/** Combines size and modification time, which change when the file's content does. */
export function stampOf({ size, mtimeMs }: { readonly size: number; readonly mtimeMs: number }): string {
  return `${size}:${mtimeMs}`
}

/** Returns the stamp of a file; empty when the file doesn't exist. */
export async function fileStamp(file: string): Promise<string> {
  const found = await statIfThere(file)
  return found ? stampOf(found) : ''
}

function productOf(data: UnknownRecord): ProductData {
  return {
    product_name: nameIn(data.product_name),
    model_name: nameIn(data.model_name),
    author: nameIn(data.author),
    is_free: data.is_free === true,
    icon: /^data:image\/(png|jpe?g|gif|webp);base64,[\w+/]+=*$/.test(textOf(data.icon)) ? textOf(data.icon) : '',
  }
}

/** Limits names from outside, since cards show them in full. */
function nameIn(value: unknown): string {
  return textOf(value).slice(0, 200)
}

async function readFolder(folder: string): Promise<SealedEntry[]> {
  const files = (await entriesBelow(folder)).filter(entry => entry.isFile())
  return Promise.all(
    files.map(async entry => {
      const file = path.join(entry.parentPath, entry.name)
      return { path: path.relative(folder, file).split(path.sep).join('/'), content: await readFile(file) }
    }),
  )
}
