import type { VtsModelEntry } from '../../../../bridge/control-panel.ts'
import type { CPFolderStore } from '../folder-store.ts'
import { cpUserData } from '../user-data.ts'

/** Models that the user does not want to see here. VTube Studio and workflows have them all the same. */
export function isHidden({ modelID }: VtsModelEntry): boolean {
  return cpUserData.getMeta('models', modelID).hiddenFromLauncher === true
}

/** It also loses its place, so that it comes back like a new one. */
export function hideModel(modelId: string, folderStore: CPFolderStore): void {
  for (const { id } of folderStore.getFolders()) folderStore.removeMember('__global__', id, modelId)
  cpUserData.setMeta('models', modelId, { hiddenFromLauncher: true, folderId: undefined })
  const others = cpUserData.getSortOrder('models').filter(id => id !== modelId)
  cpUserData.setSortOrder('models', others)
}

/** Gives the number of those that come back. */
export function unhideModels(models: readonly VtsModelEntry[]): number {
  const hidden = models.filter(isHidden)
  for (const { modelID } of hidden) cpUserData.setMeta('models', modelID, { hiddenFromLauncher: false })
  return hidden.length
}
