/*
 * Registers handlers for free-model requests, built from their table with askOrRefuse answering
 * each one.
 */
import { freeModelRequests } from '../bridge/free-models.ts'
import { registerHandlers } from '../bridge/host.ts'
import { askOrRefuse, handlersByCommand } from '../lib/service-answer.ts'

export function register(): void {
  registerHandlers(freeModelRequests, handlersByCommand(freeModelRequests, askOrRefuse))
}
