import { fetchFromWeb } from '../../platform/proxy.ts'
import { ActionFailure } from '../failures.ts'
import { secureAddress } from '../services/addresses.ts'

/** Returns a package's address. Refuses insecure ones: packages contain web pages that VTube Studio runs. */
export function packageAddress(text: string): URL {
  try {
    return secureAddress(text)
  } catch {
    throw new ActionFailure({
      zh: '下载地址不安全，已停止下载',
      en: 'The address of the download is not secure; nothing was taken from it',
      ja: 'ダウンロード先のアドレスが安全ではないため、中止しました',
    })
  }
}

/** Thrown when a server answers with an error status. */
export class AnswerStatus extends Error {
  readonly status: number
  readonly headers: Headers

  constructor({ status, headers }: Response) {
    super(`HTTP ${status}`)
    this.status = status
    this.headers = headers
  }
}

/** Requests an address and follows its redirects. Throws when a redirect leads to an insecure address. */
export async function openAddress(
  address: URL,
  headers: Readonly<Record<string, string>>,
  signal: AbortSignal,
): Promise<Response> {
  let next = address
  for (let step = 0; step < 10; step += 1) {
    const response = await fetchFromWeb(next, {
      headers: { 'User-Agent': 'Vessarine/2.0', 'Accept-Encoding': 'identity', ...headers },
      redirect: 'manual',
      signal,
    })
    const onward = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
    if (onward === null && response.ok) return response
    await response.body?.cancel()
    if (onward === null) throw new AnswerStatus(response)
    next = packageAddress(new URL(onward, next).href)
    // A server on the web must not send requests to programs on this computer
    if (next.protocol === 'http:' && address.protocol === 'https:')
      throw new Error('The address leads to this computer')
  }
  throw new Error('The address leads in circles')
}

/** Aborts a connection when less than `expectedBytes` arrive within `milliseconds`. */
export class SilenceGuard {
  readonly #controller = new AbortController()
  readonly #timer: NodeJS.Timeout
  #gained = 0

  constructor(milliseconds = 30_000, expectedBytes = 16 * 1024) {
    this.#timer = setInterval(() => {
      if (this.#gained < expectedBytes) this.#controller.abort()
      this.#gained = 0
    }, milliseconds)
  }

  get signal(): AbortSignal {
    return this.#controller.signal
  }

  gain(bytes: number): void {
    this.#gained += bytes
  }

  end(): void {
    clearInterval(this.#timer)
    this.#controller.abort()
  }
}
