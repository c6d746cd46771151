/** Text keys for folders. Tabs with other texts override single keys. */
export const folderTexts = {
  favorite: 'cp.folder.favorite',
  enableTrigger: 'cp.folder.enableTrigger',
  disableTrigger: 'cp.folder.disableTrigger',
  open: 'cp.folder.open',
  createTitle: 'cp.folder.newTitle',
  createPrompt: 'cp.folder.namePrompt',
  createDefault: 'cp.folder.defaultName',
  duplicate: 'cp.folder.duplicateName',
  rename: 'cp.folder.rename',
  renamePrompt: 'cp.folder.renamePrompt',
  duplicateRename: 'cp.folder.duplicateName',
  delete: 'cp.folder.delete',
  deleteButton: 'cp.delete',
}

export interface FolderTexts extends Readonly<typeof folderTexts> {
  /** Asks whether to delete the folder, and says that its cards stay. */
  readonly deleteMessage: string
  /** Messages after an action. Tabs without them show none. */
  readonly created?: string
  readonly renamed?: string
  readonly deleted?: string
}
