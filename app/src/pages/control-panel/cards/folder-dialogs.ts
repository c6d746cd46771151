import { showWarning } from '../../../utils/toast.ts'
import { showConfirmDialog, showInputDialog } from '../dialogs.ts'
import type { CPFolderStore, Folder } from '../folder-store.ts'
import type { CPTabBase } from '../tab-base.ts'
import type { FolderTexts } from './folder-texts.ts'

export interface FolderPlace {
  readonly tab: Pick<CPTabBase, 't'>
  readonly store: CPFolderStore
  /** The folders of one model, where each has its own. */
  readonly key: string
  readonly texts: FolderTexts
}

/** The new folder, or null when the user backed out or the name is taken. */
export async function askForFolder({ tab, store, key, texts }: FolderPlace): Promise<Folder | null> {
  const name = await showInputDialog(
    tab,
    tab.t(texts.createTitle),
    tab.t(texts.createPrompt),
    tab.t(texts.createDefault),
  )
  if (!name) return null
  const answer = store.createFolder(key, name)
  if (!answer.success) showWarning(tab.t(texts.duplicate))
  return answer.success ? answer.folder : null
}

/** True when the folder has another name now. */
export async function askForFolderName({ tab, store, key, texts }: FolderPlace, folderId: string): Promise<boolean> {
  const folder = store.getFolder(key, folderId)
  if (!folder) return false
  const name = await showInputDialog(tab, tab.t(texts.rename), tab.t(texts.renamePrompt), folder.name)
  if (!name) return false
  const { success, reason } = store.renameFolder(key, folderId, name)
  if (reason === 'duplicate') showWarning(tab.t(texts.duplicate))
  return success
}

/** True when the folder is gone. Its cards stay. */
export async function askToDeleteFolder({ tab, store, key, texts }: FolderPlace, folderId: string): Promise<boolean> {
  const { delete: title, deleteMessage, deleteButton } = texts
  const agreed = await showConfirmDialog(tab, tab.t(title), tab.t(deleteMessage), tab.t(deleteButton), 'destroys')
  return agreed && store.deleteFolder(key, folderId)
}
