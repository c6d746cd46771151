import { freeModelRequests } from '../bridge/shop.ts'
import { registerUnavailable } from './unavailable.ts'

export function register(): void {
  registerUnavailable(freeModelRequests, 'The free model list')
}
