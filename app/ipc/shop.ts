import { shopRequests } from '../bridge/shop.ts'
import { registerUnavailable } from './unavailable.ts'

export function register(): void {
  registerUnavailable(shopRequests, 'The model shop')
}
