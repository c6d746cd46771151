import { readFileSync } from 'node:fs'
import { isRecord, type UnknownRecord } from '../app/shared/records.ts'
import { DEFAULT_VIRTUAL_DRIVE, normalizeVirtualDrive } from '../app/shared/virtual-drive.ts'

/** The named arguments of one call: `--key value`, or a bare `--key` for true. Unknown ones are ignored. */
export class CommandArguments {
  readonly #values: ReadonlyMap<string, string | true>

  constructor(items: readonly string[]) {
    this.#values = parse(items)
  }

  has(key: string): boolean {
    return this.#values.has(key)
  }

  text(key: string): string {
    const value = this.#values.get(key)
    return typeof value === 'string' ? value : ''
  }

  flag(key: string): boolean {
    const value = this.#values.get(key)
    return value === true || value === 'true' || value === '1'
  }

  number(key: string, fallback: number): number {
    const value = Number.parseFloat(this.text(key))
    return Number.isFinite(value) ? value : fallback
  }

  /** The VTube Studio folder, or an empty text when the caller knows none. */
  get vtsFolder(): string {
    return this.text('vts')
  }

  get driveLetter(): string {
    return normalizeVirtualDrive(this.text('mount'), DEFAULT_VIRTUAL_DRIVE)
  }

  /** The caller's record: inline, or in a file named by `@` or by `opts_json_file`. The caller deletes the file. */
  get record(): UnknownRecord {
    const inline = this.text('opts_json')
    const file = inline.startsWith('@') ? inline.slice(1) : this.text('opts_json_file')
    const text = file ? readFileSync(file, 'utf8') : inline
    if (text.trim() === '') return {}
    const value: unknown = JSON.parse(text)
    if (!isRecord(value)) throw new Error('opts_json must hold a JSON object')
    return value
  }
}

/** Keys that callers send bare. All others take the next item as their value, even one that looks like a key. */
const switches = new Set([
  'clean_vtube_hotkeys',
  'confirm_cleanup',
  'disable_plain_textures',
  'global_edition',
  'is_douyin',
  'skip_vts',
  'stop_runtime',
  'use_slow_mode',
  'use_steam',
])

function parse(items: readonly string[]): Map<string, string | true> {
  const values = new Map<string, string | true>()
  for (let index = 0; index < items.length; index += 1) {
    const item = items[index] ?? ''
    if (!item.startsWith('--')) throw new Error(`Unexpected argument: ${item.slice(0, 40)}`)
    const key = item.slice(2)
    const next = items[index + 1]
    const bare = next === undefined || (switches.has(key) && next !== 'true' && next !== 'false')
    values.set(key, bare ? true : next)
    if (!bare) index += 1
  }
  return values
}
