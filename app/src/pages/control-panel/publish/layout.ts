/*
 * Arranges the offered workflows as the workflow list shows them: first by the root order, then by
 * folders that the order doesn't mention, then whatever is left as unfiled. All three passes go
 * through `addScript`, which takes each workflow out of `remaining`, so none is placed twice.
 */
import { trimmedText } from '../../../../../shared/records.ts'
import type { ShareHost } from '../share/workflows/share-host.ts'
import { parsedRootKey, rootKey } from '../workflow/list-layout.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'

/** The workflows that can be published, grouped as in the workflow list. */
export interface PublishLayout {
  readonly scripts: readonly WorkflowScript[]
  readonly groups: readonly PublishGroup[]
  /** Folder names by workflow id. */
  readonly folderByScriptId: Readonly<Record<string, string>>
}

export interface PublishGroup {
  readonly key: string
  readonly folderId: string
  /** Empty if the workflows are in no folder, or in one without a name. */
  readonly folderName: string
  readonly label: string
  readonly unfiled: boolean
  readonly scripts: readonly WorkflowScript[]
}

const unfiledKey = '__unfiled__'
const unfiledLabel = '未分组'

export function livePresetPublishLayout(
  host: Pick<ShareHost, 'store'>,
  offered: readonly WorkflowScript[],
): PublishLayout {
  const { order = [], folders = [] } = host.store.state
  const remaining = new Map(offered.map(script => [script.id, script]))
  const groups = new Map<string, PublishGroup>()
  const scripts: WorkflowScript[] = []
  const addScript = (scriptId: string, folder?: { readonly id: string; readonly name: string }) => {
    const script = remaining.get(scriptId)
    // Skips ids that aren't offered or are already placed. A folder without any placed workflow
    // therefore gets no group.
    if (!script) return
    remaining.delete(scriptId)
    scripts.push(script)
    const group = folder ? groupOf(folder) : unfiledGroup
    // A group keeps the position of its first workflow. With the order A, folder with B, C,
    // `scripts` is A, B, C, but the groups are unfiled with A and C, then the folder with B. The
    // copy leaves the shared `unfiledGroup` empty for the next call.
    groups.set(group.key, { ...group, scripts: [...(groups.get(group.key)?.scripts ?? []), script] })
  }
  const addMembers = (folder: (typeof folders)[number] | undefined) => {
    for (const id of folder?.scriptIds ?? []) addScript(id, folder)
  }
  for (const { kind, id } of order.map(parsedRootKey)) {
    if (kind === 'script') addScript(id)
    else if (kind === 'folder') addMembers(folders.find(folder => folder.id === id))
  }
  for (const folder of folders) addMembers(folder)
  for (const id of [...remaining.keys()]) addScript(id)

  const filed = [...groups.values()].filter(({ folderName }) => folderName)
  const names = filed.flatMap(({ folderName, scripts }) => scripts.map(({ id }) => [id, folderName]))
  return { scripts, groups: [...groups.values()], folderByScriptId: Object.fromEntries(names) }
}

const unfiledGroup: PublishGroup = {
  key: unfiledKey,
  folderId: '',
  folderName: '',
  label: unfiledLabel,
  unfiled: true,
  scripts: [],
}

function groupOf({ id, name }: { readonly id: string; readonly name: string }): PublishGroup {
  const folderName = trimmedText(name)
  const label = folderName || unfiledLabel
  // The key comes from the folder's id, so folders with equal or blank names stay separate groups.
  return { key: rootKey('folder', id), folderId: id, folderName, label, unfiled: folderName === '', scripts: [] }
}
