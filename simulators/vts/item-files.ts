import { readFileSync } from 'node:fs'
import path from 'node:path'
import { entriesOf, isFolder } from './live2d-files.ts'
import type { Settings } from './settings.ts'

export interface ItemFile {
  /** Name of the file with extension, or of the folder. */
  readonly fileName: string
  readonly type: string
  readonly frameCount: number
}

/** The files in `Items` that VTube Studio has found at its last look. */
export class ItemFiles {
  readonly #folder: string
  readonly #settings: Settings
  #known: readonly ItemFile[]

  constructor(folder: string, settings: Settings) {
    this.#folder = folder
    this.#settings = settings
    this.#known = this.#scan()
  }

  list(): readonly ItemFile[] {
    if (this.#settings.newItems !== 'after a restart') this.#known = this.#scan()
    return this.#known
  }

  /** Finds an item by its exact name. Doesn't find a deleted file, even if it is still listed. */
  find(fileName: string): ItemFile | undefined {
    if (this.#settings.newItems === 'at once') this.list()
    const isThere = entriesOf(this.#folder).includes(fileName)
    return isThere ? this.#known.find(file => file.fileName === fileName) : undefined
  }

  #scan(): ItemFile[] {
    return entriesOf(this.#folder).flatMap(name => describe(this.#folder, name) ?? [])
  }
}

/** Describes a file or folder in `Items`. Null for files that are no items, such as videos and web pages. */
function describe(folder: string, fileName: string): ItemFile | null {
  const file = path.join(folder, fileName)
  if (isFolder(file)) {
    const files = entriesOf(file)
    const frameCount = files.filter(name => /\.png$/i.test(name)).length
    if (files.some(name => name.endsWith('.model3.json'))) return { fileName, type: 'Live2D', frameCount: -1 }
    return frameCount > 0 ? { fileName, type: 'AnimationFolder', frameCount } : null
  }
  switch (path.extname(fileName).toLowerCase()) {
    case '.png':
      return { fileName, type: 'PNG', frameCount: -1 }
    case '.jpg':
    case '.jpeg':
      return { fileName, type: 'JPG', frameCount: -1 }
    case '.gif':
      return { fileName, type: 'GIF', frameCount: gifFrames(readFileSync(file)) }
    default:
      return null
  }
}

/** Counts the frames of an animated GIF. Each begins with a control block. */
function gifFrames(bytes: Buffer): number {
  const controlBlock = Buffer.from([0x21, 0xf9, 0x04])
  let count = 0
  for (let at = bytes.indexOf(controlBlock); at >= 0; at = bytes.indexOf(controlBlock, at + 1)) count += 1
  return Math.max(1, count)
}
