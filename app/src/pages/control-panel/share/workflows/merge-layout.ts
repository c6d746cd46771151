import { comparable, filledText, recordsIn, type UnknownRecord, valuesIn } from '../../../../../../shared/records.ts'
import { parsedRootKey, rootKey } from '../../workflow/list-layout.ts'
import { defaultFolderName, normalizedFolder } from '../../workflow/normalize.ts'
import type { WorkflowFolder, WorkflowScript } from '../../workflow/workflow-records.ts'
import type { ShareHost } from './share-host.ts'

/** Order and folders of a bundle's workflows, with the ids that the workflows had there. */
export interface ImportedLayout {
  readonly order?: unknown
  readonly folders?: unknown
}

/**
 * Sorts imported workflows into folders as in the bundle. Merges folders with the same name. Imported entries come
 * after the user's own. The workflows must be in the store already.
 */
export function mergeImportedWorkflowLayout(
  { store }: Pick<ShareHost, 'store'>,
  layout: ImportedLayout,
  newIds: ReadonlyMap<string, string>,
  imported: readonly WorkflowScript[],
): void {
  const folderIds = new Map<string, string>()
  for (const folder of recordsIn(layout.folders)) {
    const existing = findOrCreateFolder(store, folder)
    if (!existing) continue
    folderIds.set(String(folder.id), existing.id)
    const members = normalizedFolder(folder).scriptIds.flatMap(id => newIds.get(id) ?? [])
    existing.scriptIds = [...new Set([...existing.scriptIds, ...members])]
  }
  const order = valuesIn(layout.order).flatMap(key => {
    const { kind, id } = parsedRootKey(String(key))
    if (kind !== 'folder' && kind !== 'script') return []
    const existing = (kind === 'folder' ? folderIds : newIds).get(id)
    return existing ? rootKey(kind, existing) : []
  })
  const importedKeys = new Set([...order, ...imported.map(({ id }) => rootKey('script', id))])
  store.state.order = [...store.state.order.filter(key => !importedKeys.has(key)), ...importedKeys]
  store._normalizeLayout(store.state)
}

function findOrCreateFolder(store: ShareHost['store'], folder: UnknownRecord): WorkflowFolder | null {
  const wanted = comparable(folder.name)
  if (wanted === '') return null
  const known = store.state.folders.find(({ name }) => comparable(name) === wanted)
  if (known) return known
  const made = store.createFolder(filledText(folder.name) || defaultFolderName)
  made.collapsed = folder.collapsed !== false
  return made
}
