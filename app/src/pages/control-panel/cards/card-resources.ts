/*
 * Builds plain `TabResource` records out of a `CardKind` and the data of one card or folder. Type,
 * module id and label come from the kind, and the flags differ: a card can be triggered, while
 * only a folder can allow a folder run.
 */
import type { UnknownRecord } from '../../../../../shared/records.ts'
import type { Folder } from '../folder-store.ts'
import type { TabResource } from '../resource.ts'
import type { CardKind } from '../tab-definitions.ts'

/** Describes a card for workflows, keyboard shortcuts and bundles. */
export function cardResource(kind: CardKind, id: string, name: string, raw: UnknownRecord): TabResource {
  return {
    id,
    type: kind.itemType,
    moduleId: kind.tabId,
    moduleLabel: kind.moduleLabel,
    name,
    canTrigger: true,
    canFolderRun: false,
    raw,
  }
}

export function folderResource(kind: CardKind, { id, name, triggerEnabled }: Folder): TabResource {
  // An unset `triggerEnabled` counts as off, so both flags below hold a real boolean.
  const runs = triggerEnabled === true
  return {
    id,
    type: kind.folderType,
    moduleId: kind.tabId,
    moduleLabel: kind.moduleLabel,
    name,
    canTrigger: false,
    canFolderRun: runs,
    triggerEnabled: runs,
    folderId: id,
    resourceKind: 'folder',
    source: 'store',
  }
}
