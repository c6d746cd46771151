/*
 * Builds the content of effect preset files and reads such files back. `effectPreset` and
 * `EffectPresets` support the same three shapes, and `read` goes by the setting
 * `effectPresetShape`, so a file has to be in the shape that is set at that moment. `list` answers
 * from a cache, while `read` looks into the folder on each call.
 */
import path from 'node:path'
import { findEffectConfig } from './effect-definitions.ts'
import { entriesOf } from './live2d-files.ts'
import type { Settings } from './settings.ts'
import type { VtsFolder } from './vts-folder.ts'

const EXTENSION = '.effects.json'

export type EffectValues = ReadonlyMap<string, string>

/**
 * One sample per shape, passed to the folder's `read` together with the file. The member names
 * have to agree with those that `effectPreset` writes.
 */
const shapes = {
  list: { PresetName: '', EffectConfigs: [{ ID: '', Value: '' }] },
  members: { PresetName: '', EffectConfigs: {} as Record<string, string> },
  packed: { PresetName: '', EffectData: '' },
}

/**
 * Returns the content of a preset file. The real format isn't public, so tests can choose the shape. Values are named
 * by `internalID`.
 */
export function effectPreset(name: string, values: EffectValues, shape: Settings['effectPresetShape']): object {
  const members = Object.fromEntries(values)
  if (shape === 'packed') return { PresetName: name, EffectData: pack(members) }
  const entries = [...values].map(([ID, Value]) => ({ ID, Value }))
  return { PresetName: name, EffectConfigs: shape === 'list' ? entries : members }
}

function pack(members: object): string {
  return Buffer.from(JSON.stringify(members)).toString('base64')
}

function unpack(text: string): Record<string, string> {
  return text === '' ? {} : JSON.parse(Buffer.from(text, 'base64').toString())
}

export class EffectPresets {
  readonly #folder: VtsFolder
  readonly #settings: Settings
  #names: readonly string[] = []
  /**
   * Makes the first `list` read the folder, however long the cache lasts. With 0, a call soon
   * after the process starts would take the empty list as fresh.
   */
  #readAt = Number.NEGATIVE_INFINITY

  constructor(folder: VtsFolder, settings: Settings) {
    this.#folder = folder
    this.#settings = settings
  }

  /** Lists the preset names. Caches them for some seconds. */
  list(): readonly string[] {
    // The setting is in milliseconds. With 5000, a preset saved 2 seconds after a scan can't show
    // up until 3 seconds later, and with 0 each call scans the folder.
    if (performance.now() - this.#readAt >= this.#settings.effectPresetsCached) {
      const files = entriesOf(this.#folder.folders.effects).filter(file => file.endsWith(EXTENSION))
      this.#names = files.map(file => file.slice(0, -EXTENSION.length))
      this.#readAt = performance.now()
    }
    return this.#names
  }

  /** Reads a preset's values by `internalID`. Null when the file is missing or unreadable. */
  read(name: string): EffectValues | null {
    // Doesn't use the cached names, so a new preset can be loaded before `list` shows it.
    if (!entriesOf(this.#folder.folders.effects).includes(name + EXTENSION)) return null
    const file = path.join(this.#folder.folders.effects, name + EXTENSION)
    // `findEffectConfig` also accepts other spellings, so the id is compared again and only the
    // exact `internalID` passes. Unknown ids are dropped without an error.
    const known = this.#entriesIn(file).filter(
      ([id, value]) => findEffectConfig(id)?.internalID === id && typeof value === 'string',
    )
    // A preset without a single known setting counts as unreadable, so the caller keeps its state
    // instead of resetting all values.
    return known.length > 0 ? new Map(known) : null
  }

  #entriesIn(file: string): readonly (readonly [id: string, value: string])[] {
    switch (this.#settings.effectPresetShape) {
      case 'list':
        return this.#folder.read(file, shapes.list)?.EffectConfigs.map(({ ID, Value }) => [ID, Value]) ?? []
      case 'members':
        return Object.entries(this.#folder.read(file, shapes.members)?.EffectConfigs ?? {})
      case 'packed':
        return Object.entries(unpack(this.#folder.read(file, shapes.packed)?.EffectData ?? ''))
    }
  }
}
