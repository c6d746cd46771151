import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { bindingsOf } from '../shortcuts/bindings.ts'
import * as WorkflowShortcutSupport from '../shortcuts/shortcut-support.ts'

/**
 * Removes shortcuts from imported settings if the user already uses them, so that their own keep working while they
 * stream.
 */
export function withFreeShortcuts(configuration: unknown): UnknownRecord {
  const given = recordOf(configuration)
  const data = recordOf(given.data)
  const entries = Object.entries(recordOf(data.items)).filter(([, entry]) => !hasTakenShortcut(recordOf(entry)))
  return { ...given, data: { ...data, items: Object.fromEntries(entries) } }
}

function hasTakenShortcut(entry: UnknownRecord): boolean {
  const shortcut = WorkflowShortcutSupport.readShortcut(entry.shortcut)
  return shortcut !== null && bindingsOf(shortcut).length > 0
}
