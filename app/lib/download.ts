import { open, rm } from 'node:fs/promises'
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

/** Writes one file as it arrives. What a failed download has written is gone. */
export async function downloadFile(file: string, address: string, rules: DownloadRules): Promise<void> {
  const ending = new AbortController()
  try {
    const response = await follow(address, rules, ending)
    const length = Number(response.headers.get('content-length')) || 0
    await rules.mayBegin?.(length)
    await write(file, response, length, rules, ending)
  } finally {
    ending.abort()
  }
}

async function follow(first: string, rules: DownloadRules, ending: AbortController): Promise<Response> {
  const signal = AbortSignal.any([ending.signal, ...(rules.signal ? [rules.signal] : [])])
  let address = rules.addressOf(first)
  for (let redirects = 0; redirects <= rules.mostRedirects; redirects += 1) {
    // Compressed on the way, a file would not have the length that the server tells.
    const headers = { 'User-Agent': 'Vessarine/2.0', 'Accept-Encoding': 'identity' }
    const asking = fetch(address, { headers, redirect: 'manual', signal })
    const response = await within(asking, rules.patience?.connect, ending)
    if (response.status === 200) return response
    await response.body?.cancel()
    if (!rules.redirectStatuses.includes(response.status)) throw new Error(`HTTP ${response.status}`)
    const location = response.headers.get('location')
    if (!location) throw new Error(rules.texts.withoutLocation(response.status))
    address = rules.addressOf(new URL(location, address).href)
  }
  throw new Error(rules.texts.tooManyRedirects)
}

async function write(
  file: string,
  { body }: Response,
  length: number,
  rules: DownloadRules,
  ending: AbortController,
): Promise<void> {
  const handle = await open(file, rules.isNewFile ? 'wx' : 'w')
  try {
    const pieces = (body ?? new Blob([]).stream()).getReader()
    for (let received = 0; ; ) {
      const { value, done } = await within(pieces.read(), rules.patience?.data, ending)
      if (done) break
      await handle.appendFile(value)
      received += value.length
      await within(Promise.resolve(rules.onPiece?.(received, length)), rules.patience?.data, ending)
    }
    await handle.close()
  } catch (error) {
    await handle.close().catch(() => {})
    await rm(file, { force: true })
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
