import { isRecord } from '../../../../../shared/records.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import type { ShortcutRecord } from '../shortcut-record.ts'
import { cpUserData } from '../user-data.ts'
import type { Combination } from './shortcut-support.ts'
import * as WorkflowShortcutSupport from './shortcut-support.ts'

/** A combination belongs to one card or action; both stand among the user's data of the tab. */
export interface Binding {
  readonly tabId: string
  readonly key: string
}

const resourcePrefix = 'shortcut:'
const actionPrefix = 'action:'

export function resourceKey(type: string, id: string): string {
  return `${resourcePrefix}${type.trim()}:${id.trim()}`
}

export function actionKey(actionId: string): string {
  return `${actionPrefix}${actionId.trim()}`
}

/** The toolbar action of a binding, or null for a card's. */
export function actionIdOf({ key }: Binding): string | null {
  return key.startsWith(actionPrefix) ? key.slice(actionPrefix.length) : null
}

export function resourceShortcut(tabId: string, type: string, id: string): ShortcutRecord | null {
  return cardShortcut({ tabId, key: resourceKey(type, id) })
}

export function actionShortcut(tabId: string, actionId: string): ShortcutRecord | null {
  return cardShortcut({ tabId, key: actionKey(actionId) })
}

export function cardShortcut({ tabId, key }: Binding): ShortcutRecord | null {
  return WorkflowShortcutSupport.readShortcut(cpUserData.getMeta(tabId, key).shortcut)
}

/** Takes the combination away from whatever had it, and gives that. Null unbinds. */
export function bindKeys(binding: Binding, shortcut: ShortcutRecord | null): readonly Binding[] {
  const isOther = ({ tabId, key }: Binding) => tabId !== binding.tabId || key !== binding.key
  const losers = shortcut ? bindingsOf(shortcut).filter(isOther) : []
  for (const loser of losers) save(loser, null)
  save(binding, shortcut)
  return losers
}

/** All that the combination is bound to, in the order of the tabs. */
export function bindingsOf(pressed: Combination): Binding[] {
  return Object.entries(cpStateStore.state.tabs).flatMap(([tabId, { items }]) =>
    Object.entries(isRecord(items) ? items : {}).flatMap(([key, entry]) => {
      const isBinding = key.startsWith(resourcePrefix) || key.startsWith(actionPrefix)
      return isBinding &&
        isRecord(entry) &&
        WorkflowShortcutSupport.matchesEvent(WorkflowShortcutSupport.readShortcut(entry.shortcut), pressed)
        ? { tabId, key }
        : []
    }),
  )
}

function save({ tabId, key }: Binding, shortcut: ShortcutRecord | null): void {
  cpUserData.setMeta(tabId, key, { shortcut })
}
