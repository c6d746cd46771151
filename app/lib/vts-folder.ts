import { Registry } from './registry.ts'
import { state } from './shared.ts'

/** Changes the VTube Studio folder that backend commands get. Does nothing while the page has no folder. */
export function changeVtsFolder(folder: string | null | undefined): void {
  if (folder) Object.assign(state, { currentVtsRoot: folder })
}

/** Returns the current VTube Studio folder, or the one that the launcher last wrote into the registry. */
export function lastVtsFolder(): string | null {
  return state.currentVtsRoot || Registry.getVtsPath()
}
