import { i18n } from '../../../services/i18n.ts'
import type { Panel, TabId } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import type { CPTabBase } from '../tab-base.ts'
import { cardKinds, kindOfTab } from '../tab-definitions.ts'
import { actionIdOf, type Binding, resourceKey } from './bindings.ts'
import { areCardsNotLoaded } from './missing-cards.ts'
import { labelOfAction } from './run.ts'

const { expressions, ...otherKinds } = cardKinds

/** The tabs whose cards can have keys. If several cards have the same keys, the first tab here wins. */
const cardModules = [...Object.values(otherKinds), expressions].map(({ tabId }) => tabId)

/** Returns the first card with one of these bindings that its tab offers now. */
export function cardOf(bindings: readonly Binding[], page: Panel): TabResource | null {
  for (const tabId of cardModules) {
    const keys = new Set(bindings.flatMap(binding => (binding.tabId === tabId ? binding.key : [])))
    const card =
      keys.size > 0
        ? resourcesOf(page.getTab(tabId), tabId).find(({ type, id }) => keys.has(resourceKey(type, id)))
        : null
    if (card) return card
  }
  return null
}

/** Returns the name of the card or action. Empty if it doesn't exist now, and its tab's name if that isn't known. */
export function nameOfBinding(binding: Binding, page: Panel): string {
  const { tabId } = binding
  const actionId = actionIdOf(binding)
  if (actionId !== null) return labelOfAction(tabId, actionId)
  const name = cardOf([binding], page)?.name
  const kind = kindOfTab(tabId)
  if (name || !kind || (page.getTab(kind.tabId) && !areCardsNotLoaded(page, tabId))) return name ?? ''
  return i18n.t('workflow.shortcutCardOfTab', { tab: i18n.t(kind.labelKey) })
}

function resourcesOf(tab: CPTabBase | undefined, tabId: TabId): readonly TabResource[] {
  return (tab?.listWorkflowResources() ?? []).filter(
    ({ moduleId, resourceKind, canFolderRun, canTrigger }) =>
      moduleId === tabId && (resourceKind === 'folder' ? canFolderRun === true : canTrigger !== false),
  )
}
