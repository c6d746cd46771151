import path from 'node:path'
import { CONFIG, isPackaged } from './shared.ts'

/** The built page. A run from the source tree says where it was built. */
export function pageFolder(): string {
  if (isPackaged) return path.join(CONFIG.pythonWorkDir, 'app')
  return process.env.LAUNCHER_PAGE || path.join(CONFIG.pythonWorkDir, 'build', 'page-global')
}
