import { errorText } from '../../shared/results.ts'
import { letterRequests } from '../bridge/douyin.ts'
import { registerHandlers } from '../bridge/host.ts'
import { state } from '../lib/shared.ts'
import { unavailableHandlers } from './unavailable.ts'

export function register(): void {
  registerHandlers(letterRequests, {
    ...unavailableHandlers(letterRequests, 'The authorisation letter service'),
    getAuthRecordsByOrder: () => [],
    async openFolder(folderPath) {
      try {
        await state.shell?.openPath(folderPath)
        return { success: true }
      } catch (error) {
        return { success: false, error: errorText(error) }
      }
    },
  })
}
