import { type Change, changesBetween, withChanges } from './record-changes.ts'
import { isRecord, type UnknownRecord } from './records.ts'

/** A part of a long record that is sent to the page. */
export interface RecordPortion {
  /** JSON text of changes. The changes in all portions together make the record. */
  readonly changes: string
  readonly isLast: boolean
}

/**
 * Divides a record into portions of at most `maxLength` characters. Only a single long list entry, such as a workflow
 * with embedded music, makes a longer portion.
 */
export function* portionsOf(record: unknown, maxLength: number): Generator<RecordPortion, void> {
  const outline = outlineOf(record, 2)
  let portion: string[] = []
  let length = 0
  for (const change of [{ path: [], value: outline }, ...changesBetween(outline, record)] satisfies Change[]) {
    const text = JSON.stringify(change)
    if (portion.length > 0 && length + text.length > maxLength) {
      yield { changes: `[${portion}]`, isLast: false }
      portion = []
      length = 0
    }
    portion.push(text)
    length += text.length
  }
  yield { changes: `[${portion}]`, isLast: true }
}

/** Returns the record's upper levels with empty lists, so that all entries of the lists count as added. */
function outlineOf(value: unknown, levels: number): unknown {
  if (Array.isArray(value)) return []
  if (!isRecord(value)) return value
  const members = levels === 0 ? [] : Object.entries(value)
  return Object.fromEntries(members.map(([name, part]) => [name, outlineOf(part, levels - 1)]))
}

/** Puts a record together from its portions. */
export class RecordInPortions {
  /** The record so far. Its owner may change it in place. */
  content: unknown = null
  /** A second copy that the owner must not change. The owner's changes are found by comparing both. */
  original: unknown = null
  /** Characters of JSON text received so far. */
  length = 0

  add({ changes }: RecordPortion): void {
    this.content = withChanges(this.content as UnknownRecord, JSON.parse(changes))
    this.original = withChanges(this.original as UnknownRecord, JSON.parse(changes))
    this.length += changes.length
  }
}
