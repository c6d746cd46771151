import { errorText } from '../shared/results.ts'
import type { LauncherEvents } from './events.ts'
import type { EventMessage, ReplyMessage, RequestMessage } from './messages.ts'
import type { Family, Handlers } from './request.ts'
import { requests } from './table.ts'

type AnyHandler = (...args: readonly unknown[]) => unknown

const handlers = new Map<string, AnyHandler>()

/** Provides the handlers of one family of requests; a missing or misspelt one does not compile. */
export function registerHandlers<Rows extends Family>(family: Rows, provided: Handlers<Rows>): void {
  for (const name of Object.keys(family)) handlers.set(name, provided[name] as unknown as AnyHandler)
}

/** The main process's end: takes the page's requests and gives the replies. */
export async function answerRequest(text: string): Promise<string> {
  const { id, name, args }: RequestMessage = JSON.parse(text)
  return JSON.stringify(await reply(id, name, args))
}

/** The page stands still meanwhile, so the handler answers at once. */
export function answerSynchronously(text: string): string {
  const { id, name, args }: RequestMessage = JSON.parse(text)
  try {
    const request = (requests as Family)[name]
    if (request?.form !== 'synchronous') throw new Error(`Not a synchronous request: ${name}`)
    return JSON.stringify(answered(id, handlerOf(name)(...args)))
  } catch (error) {
    return JSON.stringify({ id, failure: errorText(error) } satisfies ReplyMessage)
  }
}

export function eventText<Name extends keyof LauncherEvents>(event: Name, data: LauncherEvents[Name]): string {
  return JSON.stringify({ event, data } satisfies EventMessage<Name>)
}

async function reply(id: number, name: string, args: readonly unknown[]): Promise<ReplyMessage> {
  try {
    return answered(id, await handlerOf(name)(...args))
  } catch (error) {
    return { id, failure: errorText(error) }
  }
}

function answered(id: number, answer: unknown): ReplyMessage {
  return { id, answer: answer === undefined ? null : answer }
}

function handlerOf(name: string): AnyHandler {
  const handler = handlers.get(name)
  if (!handler) throw new Error(`No handler for ${name}`)
  return handler
}
