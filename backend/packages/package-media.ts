import { stat } from 'node:fs/promises'
import path from 'node:path'
import { isPictureOrVideo } from '../../shared/media-files.ts'
import type { NewArchive } from '../archives/write-archive.ts'
import type { PackagedPreset } from './manifest.ts'

/** Pictures and films that the author has chosen for the cards of the presets, by their paths on his computer. */
export class PackageMedia {
  /** Files that are gone, or that no card can show. */
  readonly missing: string[] = []
  readonly #archive: NewArchive
  readonly #packed = new Map<string, string>()

  constructor(archive: NewArchive) {
    this.#archive = archive
  }

  /** The preset with paths inside the package. */
  async take(preset: PackagedPreset): Promise<PackagedPreset> {
    const notes = []
    for (const note of preset.notes) notes.push({ ...note, media: await this.#takeAll(note.media) })
    const [cover, preview] = [await this.#takeAll(preset.cover), await this.#takeAll(preset.preview)]
    return { ...preset, cover, preview, notes }
  }

  async #takeAll(media: PackagedPreset['cover']): Promise<PackagedPreset['cover']> {
    const taken = { ...media }
    for (const member of ['image', 'gif', 'video', 'path'] as const) {
      const file = media[member]
      if (file && path.isAbsolute(file)) taken[member] = await this.#pack(file)
    }
    return taken
  }

  async #pack(file: string): Promise<string | undefined> {
    const known = this.#packed.get(file)
    if (known) return known
    const isUsable = isPictureOrVideo(file) && (await stat(file).catch(() => null))?.isFile()
    if (!isUsable) {
      if (!this.missing.includes(file)) this.missing.push(file)
      return undefined
    }
    const place = `payload/media/${this.#packed.size}${path.extname(file).toLowerCase()}`
    await this.#archive.addFile(place, file, () => {})
    this.#packed.set(file, place)
    return place
  }
}
