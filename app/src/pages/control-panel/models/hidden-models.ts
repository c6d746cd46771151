import type { VtsModelEntry } from '../../../../bridge/control-panel.ts'
import type { CPFolderStore } from '../folder-store.ts'
import { cpUserData } from '../user-data.ts'

/** Returns true if the user has hidden the model from this list. VTube Studio and workflows can still use it. */
export function isHidden({ modelID }: VtsModelEntry): boolean {
  return cpUserData.getMeta('models', modelID).hiddenFromLauncher === true
}

/** Hides a model and removes it from its folder and from the sort order, so that it returns like a new one. */
export function hideModel(modelId: string, folderStore: CPFolderStore): void {
  for (const { id } of folderStore.getFolders()) folderStore.removeMember('__global__', id, modelId)
  cpUserData.setMeta('models', modelId, { hiddenFromLauncher: true, folderId: undefined })
  const others = cpUserData.getSortOrder('models').filter(id => id !== modelId)
  cpUserData.setSortOrder('models', others)
}

/** Returns the number of models that were hidden. */
export function unhideModels(models: readonly VtsModelEntry[]): number {
  const hidden = models.filter(isHidden)
  for (const { modelID } of hidden) cpUserData.setMeta('models', modelID, { hiddenFromLauncher: false })
  return hidden.length
}
