import { showSuccess, showWarning } from '../../../utils/toast.ts'
import * as cpUtils from '../cp-utils.ts'
import type { CPFolderStore } from '../folder-store.ts'
import type { CPTabBase } from '../tab-base.ts'
import type { FolderTexts } from './folder-texts.ts'

export interface FolderPlace {
  readonly tab: Pick<CPTabBase, 't'>
  readonly store: CPFolderStore
  /** The folders of one model, where each has its own. */
  readonly key: string
  readonly texts: FolderTexts
}

/** True when there is a new folder. Another model may have come on stage before the user has found a name. */
export async function askForFolder(placeNow: () => FolderPlace): Promise<boolean> {
  const { tab, texts } = placeNow()
  const { createTitle, createPrompt, createDefault, created, duplicate } = texts
  const name = await cpUtils.showInputDialog(tab, tab.t(createTitle), tab.t(createPrompt), tab.t(createDefault))
  if (!name) return false
  const { store, key } = placeNow()
  const { success } = store.createFolder(key, name)
  if (!success) showWarning(tab.t(duplicate))
  else if (created) showSuccess(tab.t(created))
  return success
}

/** True when the folder has the new name. */
export async function askForFolderName({ tab, store, key, texts }: FolderPlace, folderId: string): Promise<boolean> {
  const folder = store.getFolder(key, folderId)
  if (!folder) return false
  const { rename, renamePrompt, renamed, duplicateRename } = texts
  const name = await cpUtils.showInputDialog(tab, tab.t(rename), tab.t(renamePrompt), folder.name)
  if (!name) return false
  const { success, reason } = store.renameFolder(key, folderId, name)
  if (reason === 'duplicate') showWarning(tab.t(duplicateRename))
  else if (success && renamed) showSuccess(tab.t(renamed))
  return success
}

/** True when the folder is gone. Its cards stay. */
export async function askToDeleteFolder({ tab, store, key, texts }: FolderPlace, folderId: string): Promise<boolean> {
  const { delete: title, deleteMessage, deleteButton, deleted } = texts
  const agreed = await cpUtils.showConfirmDialog(
    tab,
    tab.t(title),
    tab.t(deleteMessage),
    tab.t(deleteButton),
    'destroys',
  )
  const isGone = agreed && store.deleteFolder(key, folderId)
  if (isGone && deleted) showSuccess(tab.t(deleted))
  return isGone
}
