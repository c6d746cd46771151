import { readFileSync } from 'node:fs'
import { isRecord, type UnknownRecord } from '../shared/records.ts'
import { DEFAULT_VIRTUAL_DRIVE, normalizeVirtualDrive } from '../shared/virtual-drive.ts'
import type { Switch } from './command-line.ts'

/** Holds the named arguments of one command. Ignores unknown names; an argument without a value counts as missing. */
export class CommandArguments {
  readonly #values: ReadonlyMap<string, unknown>

  constructor(given: UnknownRecord) {
    this.#values = new Map(Object.entries(given).filter(([, value]) => value !== null && value !== undefined))
  }

  has(key: string): boolean {
    return this.#values.has(key)
  }

  text(key: string): string {
    const value = this.#values.get(key)
    return typeof value === 'string' || typeof value === 'number' ? String(value) : ''
  }

  flag(key: Switch): boolean {
    const value = this.#values.get(key)
    return value === true || value === 'true' || value === '1'
  }

  number(key: string, fallback: number): number {
    const value = Number.parseFloat(this.text(key))
    return Number.isFinite(value) ? value : fallback
  }

  /** The VTube Studio folder; empty when the caller doesn't know it. */
  get vtsFolder(): string {
    return this.text('vts')
  }

  get driveLetter(): string {
    return normalizeVirtualDrive(this.text('mount'), DEFAULT_VIRTUAL_DRIVE)
  }

  /**
   * The JSON object in `opts_json`: inline, or in a file that `@` or `opts_json_file` names. The caller deletes that
   * file.
   */
  get record(): UnknownRecord {
    const given = this.#values.get('opts_json') ?? ''
    const record = typeof given === 'string' ? this.#readRecord(given) : given
    if (!isRecord(record)) throw new Error('opts_json must hold a JSON object')
    return record
  }

  #readRecord(inline: string): unknown {
    const file = inline.startsWith('@') ? inline.slice(1) : this.text('opts_json_file')
    const text = file ? readFileSync(file, 'utf8') : inline
    try {
      return text.trim() === '' ? {} : JSON.parse(text)
    } catch {
      // The parser's own error would quote the text, which may hold a password
      return undefined
    }
  }
}
