import type { IncomingHttpHeaders, IncomingMessage, OutgoingHttpHeaders } from 'node:http'
import { withTimeLimit } from '../shared/async/time-limit.ts'
import { byUsersProxy } from './proxy.ts'

/** Thrown when the server can't be reached, or when the connection breaks. */
export class DownloadInterrupted extends Error {
  constructor(cause: NodeJS.ErrnoException) {
    super(cause.message || cause.code, { cause })
  }
}

/** Thrown when the server answers without the wanted content. */
export class AnswerStatus extends Error {
  readonly status: number
  readonly headers: IncomingHttpHeaders

  constructor({ statusCode = 0, headers }: IncomingMessage, message = `HTTP ${statusCode}`) {
    super(message)
    this.status = statusCode
    this.headers = headers
  }
}

export interface RedirectRules {
  /** Checks the first address, and each redirect `from` another one. Throws for an address that may not be used. */
  readonly addressOf: (address: string, from?: URL) => URL
  readonly redirectStatuses?: readonly number[]
  readonly maxRedirects?: number
  /** Messages for the log, in place of the default ones. */
  readonly messages?: {
    readonly tooManyRedirects: string
    readonly withoutLocation: (status: number) => string
    readonly noConnection?: string
    readonly noData?: string
  }
}

/** Requests an address, and follows its redirects. Returns only answers with content. */
export async function openAddress(
  first: string,
  rules: RedirectRules,
  signal: AbortSignal,
  headers: OutgoingHttpHeaders = {},
): Promise<IncomingMessage> {
  const { addressOf, redirectStatuses = [301, 302, 303, 307, 308], maxRedirects = 10, messages } = rules
  let address = addressOf(first)
  for (let redirects = 0; ; redirects += 1) {
    const response = await answerOf(address, headers, signal, messages?.noConnection)
    const { statusCode: status = 0, headers: answered } = response
    if (status === 200 || status === 206) return response
    response.destroy()
    if (!redirectStatuses.includes(status)) throw new AnswerStatus(response)
    if (!answered.location) throw new AnswerStatus(response, messages?.withoutLocation(status))
    if (redirects === maxRedirects) throw new AnswerStatus(response, messages?.tooManyRedirects)
    address = addressOf(new URL(answered.location, address).href, address)
  }
}

/** Waits at most 20 s for the beginning of the answer. */
function answerOf(
  address: URL,
  headers: OutgoingHttpHeaders,
  signal: AbortSignal,
  message = 'The server does not answer',
): Promise<IncomingMessage> {
  const abortController = new AbortController()
  return withTimeLimit(sendGetRequest(address, headers, AbortSignal.any([signal, abortController.signal])), {
    milliseconds: 20_000,
    error: () => new DownloadInterrupted(new Error(message)),
    end: () => abortController.abort(),
  })
}

/** Sends a GET request without a time limit. `fetch` would give up connecting after 10 s. */
export function sendGetRequest(
  address: URL,
  headers: OutgoingHttpHeaders,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  // An `import` at the top of the file would take memory even if nothing is ever downloaded
  const { get } = process.getBuiltinModule(address.protocol === 'https:' ? 'node:https' : 'node:http')
  // Refuse compression: the received file would not have the length that the server announces
  const options = { headers: { 'User-Agent': 'Vessarine/2.0', 'Accept-Encoding': 'identity', ...headers }, signal }
  const send = () =>
    new Promise<IncomingMessage>((resolve, reject) => {
      get(address, options, resolve).on('error', error => reject(new DownloadInterrupted(error)))
    })
  return byUsersProxy(address, send)
}

export async function* chunksOf(response: IncomingMessage): AsyncGenerator<Buffer> {
  try {
    yield* response
  } catch (error) {
    throw new DownloadInterrupted(error as NodeJS.ErrnoException)
  }
}
