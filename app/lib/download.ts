import { open } from 'node:fs/promises'
import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http'
import { removePatiently } from '../../platform/files.ts'
import { byUsersProxy } from '../../platform/proxy.ts'
import { withTimeLimit } from '../../shared/async/time-limit.ts'

/** Optional tokens for the release services, which answer without one too, only less often. Never part of the program. */
export const GITHUB_TOKEN = tokenIn('QUOREL_GITHUB_TOKEN')
export const GITEE_TOKEN = tokenIn('QUOREL_GITEE_TOKEN')

export interface DownloadRules {
  /** Asked for the first address and for each one that a redirect names. Throws for one that may not be used. */
  readonly addressOf: (address: string) => URL
  readonly redirectStatuses: readonly number[]
  readonly mostRedirects: number
  readonly texts: {
    readonly tooManyRedirects: string
    readonly withoutLocation: (status: number) => string
  }
  /** Milliseconds without an answer, and without data. */
  readonly patience?: { readonly connect: Limit; readonly data: Limit }
  /** Called once the length is known (0 when the server does not tell), before anything is written. */
  readonly mayBegin?: (length: number) => Promise<void> | void
  /** Called for each piece; the transfer stands still until it is done, no longer than without data, and ends when it throws. */
  readonly onPiece?: (received: number, length: number) => Promise<void> | void
  /** Ends the transfer from outside. */
  readonly signal?: AbortSignal
  /** Leaves a file that is there already alone, and fails. */
  readonly isNewFile?: boolean
}

interface Limit {
  readonly milliseconds: number
  readonly text: string
}

/** The server cannot be reached, or has hung up in the middle. */
export class ConnectionLost extends Error {
  constructor(cause: NodeJS.ErrnoException) {
    super(cause.message || cause.code, { cause })
  }
}

/** Writes one file as it arrives. What a failed download has written is gone. */
export async function downloadFile(file: string, address: string, rules: DownloadRules): Promise<void> {
  const ending = new AbortController()
  try {
    const response = await follow(address, rules, ending)
    const length = Number(response.headers['content-length']) || 0
    await rules.mayBegin?.(length)
    await write(file, response, length, rules, ending)
  } finally {
    ending.abort()
  }
}

async function follow(first: string, rules: DownloadRules, ending: AbortController): Promise<IncomingMessage> {
  const signal = AbortSignal.any([ending.signal, ...(rules.signal ? [rules.signal] : [])])
  let address = rules.addressOf(first)
  for (let redirects = 0; redirects <= rules.mostRedirects; redirects += 1) {
    const response = await within(ask(address, {}, signal), rules.patience?.connect, ending)
    const { statusCode: status = 0, headers } = response
    if (status === 200) return response
    response.destroy()
    if (!rules.redirectStatuses.includes(status)) throw new Error(`HTTP ${status}`)
    if (!headers.location) throw new Error(rules.texts.withoutLocation(status))
    address = rules.addressOf(new URL(headers.location, address).href)
  }
  throw new Error(rules.texts.tooManyRedirects)
}

/** Unlike `fetch`, which gives a server 10 s for the connection, this leaves the patience to the caller. */
export function ask(address: URL, headers: OutgoingHttpHeaders, signal: AbortSignal): Promise<IncomingMessage> {
  // As in `platform/proxy.ts`, an `import` would cost memory without any download
  const { get } = process.getBuiltinModule(address.protocol === 'https:' ? 'node:https' : 'node:http')
  // Compressed on the way, a file would not have the length that the server tells.
  const options = { headers: { 'User-Agent': 'Vessarine/2.0', 'Accept-Encoding': 'identity', ...headers }, signal }
  const send = () =>
    new Promise<IncomingMessage>((resolve, reject) => {
      get(address, options, resolve).on('error', error => reject(new ConnectionLost(error)))
    })
  return byUsersProxy(address, send)
}

export async function* piecesOf(response: IncomingMessage): AsyncGenerator<Buffer> {
  try {
    yield* response
  } catch (error) {
    throw new ConnectionLost(error as NodeJS.ErrnoException)
  }
}

async function write(
  file: string,
  response: IncomingMessage,
  length: number,
  rules: DownloadRules,
  ending: AbortController,
): Promise<void> {
  const handle = await open(file, rules.isNewFile ? 'wx' : 'w')
  try {
    const pieces = piecesOf(response)
    for (let received = 0; ; ) {
      const { value, done } = await within(pieces.next(), rules.patience?.data, ending)
      if (done) break
      await handle.appendFile(value)
      received += value.length
      await within(Promise.resolve(rules.onPiece?.(received, length)), rules.patience?.data, ending)
    }
    await handle.close()
  } catch (error) {
    await handle.close().catch(() => {})
    await removePatiently(file).catch(() => {})
    throw error
  }
}

function within<Value>(step: Promise<Value>, limit: Limit | undefined, ending: AbortController): Promise<Value> {
  if (!limit) return step
  const { milliseconds, text } = limit
  return withTimeLimit(step, { milliseconds, error: () => new Error(text), end: () => ending.abort() })
}

function tokenIn(name: string): string {
  return (process.env[name] ?? '').trim()
}
