import type { Dirent } from 'node:fs'
import { readdir, readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { isPlainFileName, replaceFile } from '../../platform/files.ts'
import { textOf, type UnknownRecord } from '../../shared/records.ts'
import { belongsToFigure } from '../assets/file-kinds.ts'
import { DamagedFile, readDescription, readEntries, type SealedEntry, seal } from './sealed-file.ts'

/** What a model file tells without being decrypted. */
export interface ProductData {
  readonly product_name: string
  /** The model's name in VTube Studio. */
  readonly model_name: string
  readonly author: string
  readonly is_free: boolean
  /** A small picture as a data address, or an empty text. */
  readonly icon: string
}

const modelEnding = '.dat'

/** The encrypted models of a VTube Studio folder, in the order of their names. */
export async function findModelFiles(vtsFolder: string): Promise<string[]> {
  const entries = await readdir(vtsFolder, { withFileTypes: true }).catch(() => [])
  const names = entries.filter(isModelFile).map(({ name }) => name)
  return names.sort().map(name => path.join(vtsFolder, name))
}

export function isModelFile(entry: Dirent): boolean {
  return !entry.isDirectory() && entry.name.toLowerCase().endsWith(modelEnding) && isPlainFileName(entry.name)
}

/** The name of a model file without its ending; names the model in the cache, the drive and VTube Studio's folder. */
export function stemOf(file: string): string {
  return path.basename(file).slice(0, -modelEnding.length)
}

/** Stems of the model files that the launcher shows under this name. */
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

/** Makes a model file from a folder as VTube Studio uses it. */
export async function writeEncryptedModel(
  folder: string,
  product: ProductData,
  file: string,
  read: (folder: string) => Promise<readonly SealedEntry[]> = readFolder,
): Promise<void> {
  await replaceFile(file, seal(product, await read(folder)))
}

/** Throws `DamagedFile` when the file does not even tell what it is. */
export function readProduct(file: string): ProductData {
  return productOf(readDescription(file))
}

/** Null when the file does not even tell what it is. */
export function readProductIfKnown(file: string): ProductData | null {
  try {
    return readProduct(file)
  } catch (error) {
    if (error instanceof DamagedFile) return null
    throw error
  }
}

/** False when any part of the model is damaged. */
export function isWhole(file: string): boolean {
  try {
    checkModel(file)
    return true
  } catch (error) {
    if (error instanceof DamagedFile) return false
    throw error
  }
}

/** Reads everything and keeps nothing. Throws `DamagedFile`. */
export function checkModel(file: string): void {
  for (const entry of readModel(file)) void entry
}

interface ModelEntry extends SealedEntry {
  readonly content: Buffer
}

/**
 * The model's files, without any that no model has. What nobody writes counts as damage: a path that would lead out of the
 * model's folder, the removal of a file that was never there, no files at all, or more than anybody draws.
 */
export function* readModel(file: string): Generator<ModelEntry> {
  let count = 0
  for (const { path: name, content } of readEntries(file)) {
    if (!name.split('/').every(isPlainFileName)) throw new DamagedFile('The model names a place outside its folder')
    if (content === null) throw new DamagedFile('The model removes a file')
    if (!belongsToFigure(name)) continue
    count += 1
    if (count > mostFiles) throw new DamagedFile('The model has too many files')
    yield { path: name, content }
  }
  if (count === 0) throw new DamagedFile('The model has no files')
}
const mostFiles = 20_000

/** Changes with the content of a file; cheap to ask. */
export function stampOf({ size, mtimeMs }: { readonly size: number; readonly mtimeMs: number }): string {
  return `${size}:${mtimeMs}`
}

/** An empty text when there is no such file. */
export async function fileStamp(file: string): Promise<string> {
  const found = await stat(file).catch(() => null)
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

/** A card shows a name of any length whole, and each start draws it again. */
function nameIn(value: unknown): string {
  return textOf(value).slice(0, 200)
}

async function readFolder(folder: string): Promise<SealedEntry[]> {
  const files = (await readdir(folder, { recursive: true, withFileTypes: true })).filter(entry => entry.isFile())
  return Promise.all(
    files.map(async entry => {
      const file = path.join(entry.parentPath, entry.name)
      return { path: path.relative(folder, file).split(path.sep).join('/'), content: await readFile(file) }
    }),
  )
}
