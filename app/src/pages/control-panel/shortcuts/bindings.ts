import { isRecord } from '../../../../../shared/records.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import type { ShortcutRecord } from '../shortcut-record.ts'
import { cpUserData } from '../user-data.ts'
import type { Combination } from './shortcut-support.ts'
import * as WorkflowShortcutSupport from './shortcut-support.ts'

/** Names a card or toolbar action that can have a key combination. `key` is the storage key in the tab's user data. */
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

/** Returns the id of the toolbar action, or null if the binding belongs to a card. */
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

/** Binds the combination, and returns the cards and actions that have lost it. Null removes the combination. */
export function bindKeys(binding: Binding, shortcut: ShortcutRecord | null): readonly Binding[] {
  const isOther = ({ tabId, key }: Binding) => tabId !== binding.tabId || key !== binding.key
  const losers = shortcut ? bindingsOf(shortcut).filter(isOther) : []
  for (const loser of losers) save(loser, null)
  save(binding, shortcut)
  return losers
}

/** Returns all cards and actions that have this combination, in the order of the tabs. */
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
