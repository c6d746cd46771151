import { readFileSync } from 'node:fs'
import { isRecord, type UnknownRecord } from '../shared/records.ts'
import { DEFAULT_VIRTUAL_DRIVE, normalizeVirtualDrive } from '../shared/virtual-drive.ts'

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
    return text.trim() === '' ? {} : parseRecord(text)
  }
}

/** The parser's own complaint would quote the text, passwords included. */
function parseRecord(text: string): UnknownRecord {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    // told below
  }
  if (!isRecord(value)) throw new Error('opts_json must hold a JSON object')
  return value
}

/** Keys that callers send bare. Others take the next item as their value, even a name that looks like a switch. */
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
    // not named: it may be a password
    if (!item.startsWith('--')) throw new Error(`Unexpected argument in place ${index + 1}`)
    const key = item.slice(2)
    const isBare = switches.has(key) ? !['true', 'false'].includes(items[index + 1] ?? '') : isKey(items, index + 1)
    values.set(key, isBare ? true : (items[index + 1] ?? ''))
    if (!isBare) index += 1
  }
  return values
}

/** After a value comes a key: what looks like one and is followed by a value must be one, and the key before it bare. */
function isKey(items: readonly string[], index: number): boolean {
  const [item, next] = items.slice(index)
  return item === undefined || (item.startsWith('--') && next !== undefined && !next.startsWith('--'))
}
