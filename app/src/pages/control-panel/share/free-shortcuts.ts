import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { bindingsOf } from '../shortcuts/bindings.ts'
import { readShortcut } from '../shortcuts/shortcut-rules.ts'

/** A tab's configuration without the key combinations that do something here already: on air they must go on doing it. */
export function withFreeShortcuts(configuration: unknown): UnknownRecord {
  const given = recordOf(configuration)
  const data = recordOf(given.data)
  const entries = Object.entries(recordOf(data.items)).filter(([, entry]) => !hasTakenShortcut(recordOf(entry)))
  return { ...given, data: { ...data, items: Object.fromEntries(entries) } }
}

function hasTakenShortcut(entry: UnknownRecord): boolean {
  const shortcut = readShortcut(entry.shortcut)
  return shortcut !== null && bindingsOf(shortcut).length > 0
}
