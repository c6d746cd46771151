import { accountRequests } from '../bridge/account.ts'
import { registerHandlers } from '../bridge/host.ts'
import { askBackend, handlersByCommand } from '../lib/service-answer.ts'

/** A command that ends without an answer fails the page's call, too. */
export function register(): void {
  const handlers = handlersByCommand(accountRequests, ({ command }, args) =>
    askBackend(command, args(), { reasonIn: ['error', 'message'] }),
  )
  registerHandlers(accountRequests, handlers)
}
