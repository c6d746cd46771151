import { filingRequests } from '../bridge/douyin.ts'
import { registerUnavailable } from './unavailable.ts'

export function register(): void {
  registerUnavailable(filingRequests, 'The filing assistant')
}
