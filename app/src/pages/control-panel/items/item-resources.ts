/*
 * Turns an item into the resource that workflows work with, and such a resource into the strategy
 * by which it runs. The type of the resource picks the strategy from a fixed table. A type outside
 * that table gives null, so who asks must be ready for it.
 */
import type { ItemRecord } from '../../../../bridge/control-panel.ts'
import { cardResource } from '../cards/card-resources.ts'
import type { ExecutionAction, TabResource, WorkflowExecutionStrategy } from '../resource.ts'
import { cardKinds } from '../tab-definitions.ts'
import { readableName } from './item-names.ts'

/**
 * Describes an item for workflows, shortcuts and bundles. Readers take the file name from `cardId`, `sourceFileName` or
 * `fileName`, so all three are set.
 */
export function itemResource(item: ItemRecord): TabResource {
  const { fileName } = item
  return cardResource(cardKinds.items, fileName, readableName(fileName), {
    ...item,
    sourceFileName: fileName,
    cardId: fileName,
  })
}

export function itemStrategy({ id, type }: TabResource): WorkflowExecutionStrategy | null {
  // Own keys alone count: a type such as `toString` would otherwise find an inherited function and
  // pass for a strategy.
  const strategy = Object.hasOwn(strategies, type) ? strategies[type] : null
  if (!strategy) return null
  return { ...strategy, targetId: id, requiresReload: false, preflightDelay: 0, postExecuteDelay: 0 }
}

interface ItemStrategy {
  readonly kind: string
  readonly action: ExecutionAction
  readonly executionPolicy?: string
}

const strategies: Readonly<Record<string, ItemStrategy>> = {
  item: { kind: 'load', action: 'loadItem' },
  itemFolder: { kind: 'folder-run', action: 'runItemFolder' },
  itemScene: { kind: 'complex-scene', action: 'applyItemScene', executionPolicy: 'exclusive-vts-runtime' },
}
