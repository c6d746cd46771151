/*
 * Builds the handlers for the account requests from their own table, with `askOrReject` giving the
 * answers.
 */
import { accountRequests } from '../bridge/account.ts'
import { registerHandlers } from '../bridge/host.ts'
import { askOrReject, handlersByCommand } from '../lib/service-answer.ts'

export function register(): void {
  registerHandlers(accountRequests, handlersByCommand(accountRequests, askOrReject))
}
