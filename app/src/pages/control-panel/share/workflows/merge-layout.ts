import { comparable, recordsIn, type UnknownRecord } from '../../../../../../shared/records.ts'
import { parsedRootKey, rootKey } from '../../workflow/list-layout.ts'
import { defaultFolderName, normalizedFolder } from '../../workflow/normalize.ts'
import { filledText } from '../../workflow/values.ts'
import type { WorkflowFolder, WorkflowScript } from '../../workflow/workflow-records.ts'
import type { ShareHost } from './share-host.ts'

/** How a bundle lists its workflows, under the ids that they had. */
export interface ImportedLayout {
  readonly order?: unknown
  readonly folders?: unknown
}

/**
 * Files imported workflows, which are in the store already, as their giver had them. Folders of one name become one. The
 * user's own entries keep their order above.
 */
export function mergeImportedWorkflowLayout(
  { store }: Pick<ShareHost, 'store'>,
  layout: ImportedLayout,
  newIds: ReadonlyMap<string, string>,
  imported: readonly WorkflowScript[],
): void {
  const folderIds = new Map<string, string>()
  for (const folder of recordsIn(layout.folders)) {
    const here = folderHere(store, folder)
    if (!here) continue
    folderIds.set(String(folder.id), here.id)
    const members = normalizedFolder(folder).scriptIds.flatMap(id => newIds.get(id) ?? [])
    here.scriptIds = [...new Set([...here.scriptIds, ...members])]
  }
  const order = listOf(layout.order).flatMap(key => {
    const { kind, id } = parsedRootKey(String(key))
    if (kind !== 'folder' && kind !== 'script') return []
    const here = (kind === 'folder' ? folderIds : newIds).get(id)
    return here ? rootKey(kind, here) : []
  })
  const brought = new Set([...order, ...imported.map(({ id }) => rootKey('script', id))])
  store.state.order = [...store.state.order.filter(key => !brought.has(key)), ...brought]
  store._normalizeLayout(store.state)
}

function folderHere(store: ShareHost['store'], folder: UnknownRecord): WorkflowFolder | null {
  const wanted = comparable(folder.name)
  if (wanted === '') return null
  const known = store.state.folders.find(({ name }) => comparable(name) === wanted)
  if (known) return known
  const made = store.createFolder(filledText(folder.name) || defaultFolderName)
  made.collapsed = folder.collapsed !== false
  return made
}

function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : []
}
