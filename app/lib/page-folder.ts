import path from 'node:path'
import { CONFIG, isPackaged } from './shared.ts'

/** Folder of the built page. When the launcher runs from the source tree, `LAUNCHER_PAGE` names it. */
export function pageFolder(): string {
  if (isPackaged) return path.join(CONFIG.pythonWorkDir, 'app')
  return process.env.LAUNCHER_PAGE || path.join(CONFIG.pythonWorkDir, 'build', 'page-global')
}
