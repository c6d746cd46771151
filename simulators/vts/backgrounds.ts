/*
 * Simulates which backgrounds VTube Studio knows and which one it shows. The folder is scanned at
 * construction, and `show` checks a name against that list and the files before it changes the
 * current background and emits an event.
 */
import path from 'node:path'
import type { Events } from './events.ts'
import { entriesOf } from './live2d-files.ts'
import type { Settings } from './settings.ts'

export class Backgrounds {
  readonly #folder: string
  readonly #settings: Settings
  readonly #events: Events
  #known: readonly string[]
  #current = ''

  constructor(folder: string, settings: Settings, events: Events) {
    this.#folder = folder
    this.#settings = settings
    this.#events = events
    this.#known = this.#scan()
  }

  get current(): string {
    return this.#current
  }

  hasFile(fileName: string): boolean {
    return entriesOf(this.#folder).includes(fileName)
  }

  /**
   * Shows a background by its file name without extension. False when VTube Studio doesn't know it, or its file is
   * missing.
   */
  show(name: string): boolean {
    // Without this setting, a file added after construction stays unknown.
    if (this.#settings.newBackgrounds === 'at once') this.#known = this.#scan()
    // The second scan covers the opposite case: a background that is still known, but whose file
    // has been deleted since.
    if (!this.#known.includes(name) || !this.#scan().includes(name)) return false
    this.#current = name
    this.#events.emit('BackgroundChangedEvent', { backgroundName: name })
    return true
  }

  #scan(): string[] {
    const pictures = entriesOf(this.#folder).filter(file => /\.(jpg|png|mp4|webm)$/i.test(file))
    return pictures.map(file => path.parse(file).name)
  }
}
