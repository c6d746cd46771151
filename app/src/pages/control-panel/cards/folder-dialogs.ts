import { showSuccess, showWarning } from '../../../utils/toast.ts'
import * as cpUtils from '../cp-utils.ts'
import type { CPFolderStore } from '../folder-store.ts'
import type { CPTabBase } from '../tab-base.ts'
import type { FolderTexts } from './folder-texts.ts'

export interface FolderContext {
  readonly tab: Pick<CPTabBase, 't'>
  readonly store: CPFolderStore
  /** Key of the folders in the store: a model, if each model has its own folders. */
  readonly key: string
  readonly texts: FolderTexts
}

/**
 * Asks for a name and creates a folder. True if it was created. `readContext` is called again after the question, since
 * VTube Studio may have loaded another model meanwhile.
 */
export async function askForFolder(readContext: () => FolderContext): Promise<boolean> {
  const { tab, texts } = readContext()
  const { createTitle, createPrompt, createDefault, created, duplicate } = texts
  const name = await cpUtils.showInputDialog(tab, tab.t(createTitle), tab.t(createPrompt), tab.t(createDefault))
  if (!name) return false
  const { store, key } = readContext()
  const { success } = store.createFolder(key, name)
  if (!success) showWarning(tab.t(duplicate))
  else if (created) showSuccess(tab.t(created))
  return success
}

/** Asks for a new name of a folder. True if it was renamed. */
export async function askForFolderName({ tab, store, key, texts }: FolderContext, folderId: string): Promise<boolean> {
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

/** Asks, and deletes a folder without its cards. True if it was deleted. */
export async function askToDeleteFolder({ tab, store, key, texts }: FolderContext, folderId: string): Promise<boolean> {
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
