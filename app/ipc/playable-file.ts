import { fileURLToPath } from 'node:url'
import type { StoragePlace } from '../../backend/commands/live-presets.ts'
import { isInside } from '../../platform/files.ts'
import { isLocalPath } from '../../shared/local-path.ts'
import { type Answer, failure } from '../../shared/results.ts'
import { invoke } from '../lib/panel-routes.ts'
import { state } from '../lib/shared.ts'

/**
 * Returns an address under which the page can play a music file. Workflows store file addresses, which the page can't
 * open.
 */
export async function playableFile(fileAddress: string): Promise<Answer<{ readonly address: string }>> {
  try {
    const file = fileURLToPath(fileAddress)
    if (!isLocalPath(file) && !(await isWhereUserKeepsFiles(file))) throw new Error('The file lies on another computer')
    const address = await state.mainWindow?.shareFile(file)
    return address ? { success: true, address } : { success: false, error: 'The window is gone' }
  } catch (error) {
    return failure(error)
  }
}

/**
 * True for files in the VTube Studio folder or the live-preset folder. Users may keep both on a server of their own.
 */
async function isWhereUserKeepsFiles(file: string): Promise<boolean> {
  const store = await invoke<StoragePlace>('official-storage-info')
  const folders = [state.currentVtsRoot, store.success && store.storageRoot]
  return folders.some(folder => folder && isInside(folder, file))
}
