import { open } from 'node:fs/promises'
import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http'
import { removeWithRetry } from '../../platform/files.ts'
import { byUsersProxy } from '../../platform/proxy.ts'
import { withTimeLimit } from '../../shared/async/time-limit.ts'

/** Optional tokens for the release services, which allow fewer requests without one. Never part of the program. */
export const GITHUB_TOKEN = tokenIn('QUOREL_GITHUB_TOKEN')
export const GITEE_TOKEN = tokenIn('QUOREL_GITEE_TOKEN')

export interface DownloadRules {
  /** Checks the first address and each redirect. Throws for an address that may not be used. */
  readonly addressOf: (address: string) => URL
  readonly redirectStatuses: readonly number[]
  readonly maxRedirects: number
  readonly texts: {
    readonly tooManyRedirects: string
    readonly withoutLocation: (status: number) => string
  }
  /** Time limits for connecting, and for each wait for data. */
  readonly timeouts?: { readonly connect: TimeoutRule; readonly data: TimeoutRule }
  /** Called before anything is written, with the length in bytes (0 when the server does not send it). */
  readonly beforeWriting?: (length: number) => Promise<void> | void
  /** Called after each chunk. The download waits for it, at most as long as for data, and fails when it throws. */
  readonly onChunk?: (received: number, length: number) => Promise<void> | void
  readonly signal?: AbortSignal
  /** Fails when the file to write already exists. */
  readonly isNewFile?: boolean
}

interface TimeoutRule {
  readonly milliseconds: number
  readonly text: string
}

/** Thrown when the server can't be reached or closes the connection during a download. */
export class DownloadInterrupted extends Error {
  constructor(cause: NodeJS.ErrnoException) {
    super(cause.message || cause.code, { cause })
  }
}

/** Downloads one file. Deletes the incomplete file when the download fails. */
export async function downloadFile(file: string, address: string, rules: DownloadRules): Promise<void> {
  const abortController = new AbortController()
  try {
    const response = await followRedirects(address, rules, abortController)
    const length = Number(response.headers['content-length']) || 0
    await rules.beforeWriting?.(length)
    await write(file, response, length, rules, abortController)
  } finally {
    abortController.abort()
  }
}

async function followRedirects(
  first: string,
  rules: DownloadRules,
  abortController: AbortController,
): Promise<IncomingMessage> {
  const signal = AbortSignal.any([abortController.signal, ...(rules.signal ? [rules.signal] : [])])
  let address = rules.addressOf(first)
  for (let redirects = 0; redirects <= rules.maxRedirects; redirects += 1) {
    const response = await withTimeout(sendGetRequest(address, {}, signal), rules.timeouts?.connect, abortController)
    const { statusCode: status = 0, headers } = response
    if (status === 200) return response
    response.destroy()
    if (!rules.redirectStatuses.includes(status)) throw new Error(`HTTP ${status}`)
    if (!headers.location) throw new Error(rules.texts.withoutLocation(status))
    address = rules.addressOf(new URL(headers.location, address).href)
  }
  throw new Error(rules.texts.tooManyRedirects)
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

async function write(
  file: string,
  response: IncomingMessage,
  length: number,
  rules: DownloadRules,
  abortController: AbortController,
): Promise<void> {
  const handle = await open(file, rules.isNewFile ? 'wx' : 'w')
  try {
    const chunks = chunksOf(response)
    for (let received = 0; ; ) {
      const { value, done } = await withTimeout(chunks.next(), rules.timeouts?.data, abortController)
      if (done) break
      await handle.appendFile(value)
      received += value.length
      await withTimeout(Promise.resolve(rules.onChunk?.(received, length)), rules.timeouts?.data, abortController)
    }
    await handle.close()
  } catch (error) {
    await handle.close().catch(() => {})
    await removeWithRetry(file).catch(() => {})
    throw error
  }
}

function withTimeout<Value>(
  step: Promise<Value>,
  limit: TimeoutRule | undefined,
  abortController: AbortController,
): Promise<Value> {
  if (!limit) return step
  const { milliseconds, text } = limit
  return withTimeLimit(step, { milliseconds, error: () => new Error(text), end: () => abortController.abort() })
}

function tokenIn(name: string): string {
  return (process.env[name] ?? '').trim()
}
