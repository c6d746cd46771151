/** Keys of what most tabs say about their folders. A tab that says it in other words lays its own keys over these. */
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
  /** Says that the cards inside stay. */
  readonly deleteMessage: string
  /** Where the tab tells that it is done. */
  readonly created?: string
  readonly renamed?: string
  readonly deleted?: string
}
