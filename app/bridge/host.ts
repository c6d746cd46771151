import { errorText } from '../../shared/results.ts'
import type { LauncherEvents } from './events.ts'
import type { EventMessage, ReplyMessage, RequestMessage } from './messages.ts'
import type { Family, Handlers } from './request.ts'
import { requests } from './table.ts'

type AnyHandler = (...args: readonly unknown[]) => unknown

const handlers = new Map<string, AnyHandler>()

/** Registers the handlers of one family of requests. A missing or misspelt handler does not compile. */
export function registerHandlers<Rows extends Family>(family: Rows, provided: Handlers<Rows>): void {
  for (const name of Object.keys(family)) handlers.set(name, provided[name] as unknown as AnyHandler)
}

/** Answers a request of the page, in the main process. */
export async function answerRequest(text: string): Promise<string> {
  const { id, name, args }: RequestMessage = JSON.parse(text)
  try {
    return answerText(id, await handlerOf(name)(...args))
  } catch (error) {
    return failureText(id, error)
  }
}

/** Answers a synchronous request. The page is blocked until this returns. */
export function answerSynchronously(text: string): string {
  const { id, name, args }: RequestMessage = JSON.parse(text)
  try {
    const request = (requests as Family)[name]
    if (request?.form !== 'synchronous') throw new Error(`Not a synchronous request: ${name}`)
    return answerText(id, handlerOf(name)(...args))
  } catch (error) {
    return failureText(id, error)
  }
}

export function eventText<Name extends keyof LauncherEvents>(event: Name, data: LauncherEvents[Name]): string {
  return JSON.stringify({ event, data } satisfies EventMessage<Name>)
}

/** Throws if the answer can't be written as JSON, so that the page gets an error instead of waiting for ever. */
function answerText(id: number, answer: unknown): string {
  return JSON.stringify({ id, answer: answer === undefined ? null : answer } satisfies ReplyMessage)
}

function failureText(id: number, error: unknown): string {
  return JSON.stringify({ id, failure: errorText(error) } satisfies ReplyMessage)
}

function handlerOf(name: string): AnyHandler {
  const handler = handlers.get(name)
  if (!handler) throw new Error(`No handler for ${name}`)
  return handler
}
