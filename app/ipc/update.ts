import { updateRequests } from '../bridge/update.ts'
import { registerUnavailable } from './unavailable.ts'

export function register(): void {
  registerUnavailable(updateRequests, 'The self-update')
}
