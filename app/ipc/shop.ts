/*
 * Connects the shop's requests to backend commands, with `askOrRefuse` as the way of asking.
 */
import { registerHandlers } from '../bridge/host.ts'
import { shopRequests } from '../bridge/shop.ts'
import { askOrRefuse, handlersByCommand } from '../lib/service-answer.ts'

export function register(): void {
  registerHandlers(shopRequests, handlersByCommand(shopRequests, askOrRefuse))
}
