import { accountRequests } from '../bridge/account.ts'
import { registerUnavailable } from './unavailable.ts'

export function register(): void {
  registerUnavailable(accountRequests, 'The account')
}
