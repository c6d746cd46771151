import path from 'node:path'

/** The folder that becomes the store: the chosen one when it has been a store before, else a folder of its own in it. */
export function storeFolderIn(chosen: string): string {
  const folder = path.resolve(chosen)
  const isStore = ['tavrinlivepresets', 'live_preset_data'].includes(path.basename(folder).toLowerCase())
  return isStore ? folder : path.join(folder, 'TavrinLivePresets')
}

export interface StoreNow {
  readonly storageRoot: string
  readonly developmentBuildPath: boolean
}

/** Where the folder dialog opens. Whoever still has the store in a test build is led away from it. */
export function startFolderFor({ storageRoot, developmentBuildPath }: StoreNow, program: string, isPackaged: boolean) {
  const programFolder = path.dirname(program)
  const isInstalled = isPackaged && !programFolder.toLowerCase().endsWith('unpacked')
  if (developmentBuildPath && isInstalled) return path.dirname(programFolder)
  return storageRoot.trim() ? path.dirname(storageRoot.trim()) : programFolder
}
