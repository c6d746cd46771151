import { isRecord, recordOf, textOf, type UnknownRecord } from './records.ts'

/**
 * One difference between an old record and a new one. Its path has the names of members, and the `id` of an entry where
 * it leads through a list. A change never says how many or after which: a row of them may be made once more after a
 * crash, and two writers disturb each other only where both change the same.
 */
export type Change =
  | { readonly path: Path; readonly value: unknown }
  | { readonly path: Path; readonly removed: true }
  /** For a place that may hold nothing yet. What stands there stays. */
  | { readonly path: Path; readonly initial: unknown }

export type Path = readonly string[]

/** Both must be plain data. The values in the changes are those of the new record itself, not copies. */
export function changesBetween(before: unknown, after: unknown): readonly Change[] {
  if (before === after) return []
  if (isRecord(before) && isRecord(after)) return changedMembers(before, after)
  if (Array.isArray(before) && Array.isArray(after)) return changedEntries(before, after)
  return [{ path: [], value: after }]
}

/** What does not change is shared with the old record. A change inside something that is not there has no effect. */
export function withChanges(record: UnknownRecord, changes: readonly Change[]): UnknownRecord {
  return changes.reduce((whole, change) => partAfter(whole, change.path, change) as UnknownRecord, record)
}

/** Moves changes from a part to the whole that has it under this name. */
export function inside(name: string, changes: readonly Change[]): readonly Change[] {
  return changes.map(change => ({ ...change, path: [name, ...change.path] }))
}

/** Megabytes are compared here while the user works, so what has stayed the same is passed over quickly. */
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
      if (value !== old) add(changes, inside(name, changesBetween(old, value)))
    }
  })
  return kept === oldNames.length ? changes : [...removedMembers(before, after), ...changes]
}

/** There can be more than a call takes as arguments. */
function add(changes: Change[], more: readonly Change[]): void {
  for (const change of more) changes.push(change)
}

function removedMembers(before: UnknownRecord, after: UnknownRecord): readonly Change[] {
  const names = Object.keys(before).filter(name => memberOf(after, name) === undefined)
  return names.map(name => ({ path: [name], removed: true }))
}

/** A list changes entry by entry when each has its `id` and the old ones keep their order, else as a whole. */
function changedEntries(before: readonly unknown[], after: readonly unknown[]): readonly Change[] {
  const changes: Change[] = []
  let kept = 0
  for (const old of before) {
    const id = idOf(old)
    if (id === idOf(after[kept])) {
      add(changes, changedEntry(id, old, after[kept]))
      kept += 1
    } else {
      changes.push({ path: [id], removed: true })
    }
  }
  const added = after.slice(kept)
  for (const value of added) changes.push({ path: [idOf(value)], value })
  return changes.length === 0 || haveOwnIds([...before, ...added]) ? changes : [{ path: [], value: after }]
}

/** One change is shorter than many where most is new, as in steps that an earlier version has stored. */
function changedEntry(id: string, before: unknown, after: unknown): readonly Change[] {
  const changes = changesBetween(before, after)
  if (changes.length === 0) return changes
  const newMembers = changes.filter(({ path }) => path.length === 1).length
  return newMembers > Object.keys(recordOf(after)).length / 2 ? [{ path: [id], value: after }] : inside(id, changes)
}

function haveOwnIds(entries: readonly unknown[]): boolean {
  const ids = new Set(entries.map(idOf))
  return ids.size === entries.length && !ids.has('')
}

function idOf(entry: unknown): string {
  return isRecord(entry) ? textOf(entry.id) : ''
}

/** Undefined when the part is no longer there. */
function partAfter(part: unknown, [name, ...rest]: Path, change: Change): unknown {
  if (name === undefined) {
    if ('initial' in change) return part ?? change.initial
    return 'value' in change ? change.value : undefined
  }
  if (isRecord(part)) {
    const { [name]: _, ...others } = part
    const member = partAfter(memberOf(part, name), rest, change)
    return member === undefined ? others : { ...part, [name]: member }
  }
  if (!Array.isArray(part)) return part
  const index = part.findIndex(entry => isRecord(entry) && entry.id === name)
  const entry = partAfter(part[index], rest, change)
  if (entry === undefined) return part.filter((_, at) => at !== index)
  return index < 0 ? [...part, entry] : part.with(index, entry)
}

/** An undefined member counts as missing, as it does in JSON. */
function memberOf(record: UnknownRecord, name: string): unknown {
  return Object.hasOwn(record, name) ? record[name] : undefined
}
