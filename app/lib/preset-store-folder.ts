import path from 'node:path'

/** Returns the folder for live presets: `chosen` itself if it has been one before, otherwise a subfolder. */
export function storeFolderIn(chosen: string): string {
  const folder = path.resolve(chosen)
  const isStore = ['tavrinlivepresets', 'live_preset_data'].includes(path.basename(folder).toLowerCase())
  return isStore ? folder : path.join(folder, 'TavrinLivePresets')
}

export interface PresetStore {
  readonly storageRoot: string
  readonly developmentBuildPath: boolean
}

/**
 * Returns the folder in which the dialog opens. Users whose presets are still in a test build's folder start beside the
 * installed program instead.
 */
export function startFolderFor(
  { storageRoot, developmentBuildPath }: PresetStore,
  program: string,
  isPackaged: boolean,
) {
  const programFolder = path.dirname(program)
  const isInstalled = isPackaged && !programFolder.toLowerCase().endsWith('unpacked')
  if (developmentBuildPath && isInstalled) return path.dirname(programFolder)
  return storageRoot.trim() ? path.dirname(storageRoot.trim()) : programFolder
}
