import { isRecord, recordOf, textOf, type UnknownRecord } from './records.ts'

/**
 * One difference between an old record and a new one. The path contains the names of members and, for lists, the `id`
 * of the entry. It contains no positions, so that changes can be repeated after a crash, and two writers conflict only
 * where both change the same value.
 */
export type Change =
  | { readonly path: Path; readonly value: unknown }
  | { readonly path: Path; readonly removed: true }
  /** Sets a value only if there is none yet. */
  | { readonly path: Path; readonly initial: unknown }

export type Path = readonly string[]

/** Lists the changes that turn one record into another. They contain the new record's own values, not copies. */
export function changesBetween(before: unknown, after: unknown): readonly Change[] {
  if (before === after) return []
  if (isRecord(before) && isRecord(after)) return changedMembers(before, after)
  if (Array.isArray(before) && Array.isArray(after)) return changedEntries(before, after)
  return [{ path: [], value: after }]
}

/** Returns the record after these changes. It shares unchanged parts. Changes inside missing parts are ignored. */
export function withChanges(record: UnknownRecord, changes: readonly Change[]): UnknownRecord {
  return changes.reduce((whole, change) => changedPart(whole, change.path, change) as UnknownRecord, record)
}

/** Turns changes of a member into changes of the record that contains it. */
export function inside(name: string, changes: readonly Change[]): readonly Change[] {
  return changes.map(change => ({ ...change, path: [name, ...change.path] }))
}

/** Compares two records member by member. Must be fast, since megabytes are compared while the user works. */
function changedMembers(before: UnknownRecord, after: UnknownRecord): readonly Change[] {
  const oldNames = Object.keys(before)
  const oldValues = Object.values(before)
  const values = Object.values(after)
  const changes: Change[] = []
  let kept = 0
  Object.keys(after).forEach((name, index) => {
    const value = values[index]
    const old = name === oldNames[index] ? oldValues[index] : memberOf(before, name)
    if (value === undefined) return
    if (old === undefined) {
      changes.push({ path: [name], value })
    } else {
      kept += 1
      if (value !== old) appendAll(changes, inside(name, changesBetween(old, value)))
    }
  })
  return kept === oldNames.length ? changes : [...removedMembers(before, after), ...changes]
}

/** Appends changes one by one, since there can be more than a function call takes as arguments. */
function appendAll(changes: Change[], more: readonly Change[]): void {
  for (const change of more) changes.push(change)
}

function removedMembers(before: UnknownRecord, after: UnknownRecord): readonly Change[] {
  const names = Object.keys(before).filter(name => memberOf(after, name) === undefined)
  return names.map(name => ({ path: [name], removed: true }))
}

/** Compares two lists entry by entry. Replaces the whole list without unique ids or after a change of order. */
function changedEntries(before: readonly unknown[], after: readonly unknown[]): readonly Change[] {
  const changes: Change[] = []
  let kept = 0
  for (const old of before) {
    const id = idOf(old)
    if (id === idOf(after[kept])) {
      appendAll(changes, changedEntry(id, old, after[kept]))
      kept += 1
    } else {
      changes.push({ path: [id], removed: true })
    }
  }
  const added = after.slice(kept)
  for (const value of added) changes.push({ path: [idOf(value)], value })
  return changes.length === 0 || haveOwnIds([...before, ...added]) ? changes : [{ path: [], value: after }]
}

/**
 * Replaces the whole entry when most of its members are new, since this makes a shorter list of changes. A long text
 * that stays, such as embedded music, is not sent again.
 */
function changedEntry(id: string, before: unknown, after: unknown): readonly Change[] {
  const changes = changesBetween(before, after)
  if (changes.length === 0) return changes
  const newMembers = changes.filter(({ path }) => path.length === 1).length
  const members = Object.entries(recordOf(after))
  const isShorter = newMembers > members.length / 2 && !members.some(([name, value]) => isKeptText(name, value, before))
  return isShorter ? [{ path: [id], value: after }] : inside(id, changes)
}

function isKeptText(name: string, value: unknown, before: unknown): boolean {
  return typeof value === 'string' && value.length > longText && memberOf(recordOf(before), name) === value
}

/** Length in characters. No name or path is longer. */
const longText = 10_000

function haveOwnIds(entries: readonly unknown[]): boolean {
  const ids = new Set(entries.map(idOf))
  return ids.size === entries.length && !ids.has('')
}

function idOf(entry: unknown): string {
  return isRecord(entry) ? textOf(entry.id) : ''
}

/** Returns a part of the record after a change. Undefined when the part was removed. */
function changedPart(part: unknown, [name, ...rest]: Path, change: Change): unknown {
  if (name === undefined) {
    if ('initial' in change) return part ?? change.initial
    return 'value' in change ? change.value : undefined
  }
  if (isRecord(part)) {
    const { [name]: _, ...others } = part
    const member = changedPart(memberOf(part, name), rest, change)
    return member === undefined ? others : { ...part, [name]: member }
  }
  if (!Array.isArray(part)) return part
  const index = part.findIndex(entry => isRecord(entry) && entry.id === name)
  const entry = changedPart(part[index], rest, change)
  if (entry === undefined) return part.filter((_, at) => at !== index)
  return index < 0 ? [...part, entry] : part.with(index, entry)
}

/** Returns a record's own member. A member that is undefined counts as missing, as in JSON. */
function memberOf(record: UnknownRecord, name: string): unknown {
  return Object.hasOwn(record, name) ? record[name] : undefined
}
