import { fileURLToPath } from 'node:url'
import type { PanelAnswer } from '../../backend/vts/action.ts'
import { failure } from '../../shared/results.ts'
import { state } from '../lib/shared.ts'

/** Workflows name their music by the addresses of the files, which the page itself cannot open. */
export async function playableFile(fileAddress: string): Promise<PanelAnswer<{ readonly address: string }>> {
  try {
    const address = await state.mainWindow?.shareFile(fileURLToPath(fileAddress))
    return address ? { success: true, address } : { success: false, error: 'The window is gone' }
  } catch (error) {
    return failure(error)
  }
}
