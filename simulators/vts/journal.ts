import { openSync, readFileSync, writeFileSync, writeSync } from 'node:fs'
import path from 'node:path'
import type { UnknownRecord } from '../../shared/records.ts'

/** Log of the simulated program, which tests can read even while the program is closed. */
export type JournalEntry =
  | { readonly kind: 'start'; readonly pid: number; readonly arguments: readonly string[] }
  | { readonly kind: 'end'; readonly pid: number }
  | { readonly kind: 'crash'; readonly error: string }
  | RequestEntry
  | { readonly kind: 'file'; readonly file: string }
  | { readonly kind: 'question'; readonly pluginName: string; readonly pluginDeveloper: string }

export interface RequestEntry {
  readonly kind: 'request'
  readonly session: string
  /** Name of the plugin; empty before it has signed in. */
  readonly plugin: string
  readonly requestID: string
  readonly type: string
  readonly data: UnknownRecord
}

export type Dated<Entry> = Entry & { readonly time: number }

export class Journal {
  readonly #descriptor: number

  constructor(folder: string) {
    this.#descriptor = openSync(journalFile(folder), 'a')
  }

  write(entry: JournalEntry): void {
    writeSync(this.#descriptor, `${JSON.stringify({ time: Date.now(), ...entry }, maskSecrets)}\n`)
  }
}

export function readJournal<Kind extends JournalEntry['kind']>(
  folder: string,
  kind: Kind,
): Dated<Extract<JournalEntry, { kind: Kind }>>[] {
  const lines = readFileSync(journalFile(folder), { encoding: 'utf8', flag: 'a+' }).split('\n').slice(0, -1)
  const entries = lines.map(line => JSON.parse(line) as Dated<JournalEntry>)
  return entries.filter(entry => entry.kind === kind) as Dated<Extract<JournalEntry, { kind: Kind }>>[]
}

export function clearJournal(folder: string): void {
  writeFileSync(journalFile(folder), '')
}

function journalFile(folder: string): string {
  return path.join(folder, 'simulator.log')
}

/** Masks tokens except for the last four characters, by which tests can distinguish them. */
function maskSecrets(name: string, value: unknown): unknown {
  return name === 'authenticationToken' && typeof value === 'string' ? `…${value.slice(-4)}` : value
}
