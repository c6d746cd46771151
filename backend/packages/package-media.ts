import path from 'node:path'
import { firstBytesOf } from '../../platform/file-lookup.ts'
import { isImageOrVideo } from '../../shared/media-files.ts'
import type { NewArchive } from '../archives/write-archive.ts'
import type { PackagedPreset } from './manifest.ts'

/** Packs the images and videos that the author has chosen for the presets' cards. */
export class PackageMedia {
  /** Chosen files that can't be read or have an unsupported format. */
  readonly missing: string[] = []
  readonly #archive: NewArchive
  readonly #packed = new Map<string, string>()

  constructor(archive: NewArchive) {
    this.#archive = archive
  }

  /** Packs the preset's media, and returns the preset with their paths in the package. */
  async packPreset(preset: PackagedPreset): Promise<PackagedPreset> {
    const notes = []
    for (const note of preset.notes) notes.push({ ...note, media: await this.#packMedia(note.media) })
    const [cover, preview] = [await this.#packMedia(preset.cover), await this.#packMedia(preset.preview)]
    return { ...preset, cover, preview, notes }
  }

  async #packMedia(media: PackagedPreset['cover']): Promise<PackagedPreset['cover']> {
    const packed = { ...media }
    for (const member of ['image', 'gif', 'video', 'path'] as const) {
      const file = media[member]
      if (file && path.isAbsolute(file)) packed[member] = await this.#packFile(file)
    }
    return packed
  }

  async #packFile(file: string): Promise<string | undefined> {
    const known = this.#packed.get(file)
    if (known) return known
    if (!isImageOrVideo(file) || this.#archive.unreadable.has(file) || !(await isReadable(file))) {
      if (!this.missing.includes(file)) this.missing.push(file)
      return undefined
    }
    const pathInPackage = `payload/media/${this.#packed.size}${path.extname(file).toLowerCase()}`
    await this.#archive.tryToPack(file, () => this.#archive.addFile(pathInPackage, file))
    this.#packed.set(file, pathInPackage)
    return pathInPackage
  }
}

function isReadable(file: string): Promise<boolean> {
  return firstBytesOf(file, 1).then(
    () => true,
    () => false,
  )
}
