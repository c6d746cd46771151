import { open } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { withTimeLimit } from '../shared/async/time-limit.ts'
import { readIfThere, statIfThere } from './file-lookup.ts'
import { removeWithRetry, replaceFile } from './files.ts'
import { AnswerStatus, chunksOf, DownloadInterrupted, openAddress, type RedirectRules } from './web-request.ts'

export interface DownloadRules extends RedirectRules {
  /** Milliseconds without new data after which the download fails. */
  readonly timeoutMs: number
  /** Fails as soon as nothing is there that could be continued, since the caller knows other servers. */
  readonly hasAlternatives?: boolean
  readonly signal?: AbortSignal
  /** Called before each try. */
  readonly onConnect?: () => void
  /**
   * Throws when the disk lacks space for the bytes that are still to come (0 when the server doesn't send the length).
   * Called repeatedly, since the user may be recording to the same disk.
   */
  readonly requireDiskSpace?: (toCome: number, received: number) => Promise<void>
  /**
   * Called before the first chunk and after each one, with the length of the whole file (0 when the server doesn't send
   * it). The download waits for it, but no longer than for data, and fails when it throws.
   */
  readonly onProgress?: (received: number, length: number) => Promise<void> | void
}

/** Downloads a file, and continues when the connection breaks. Deletes the incomplete file when the download fails. */
export async function downloadFile(
  file: string,
  address: string,
  { isNewFile = false, ...rules }: DownloadRules & { readonly isNewFile?: boolean },
): Promise<void> {
  // `wx` fails when the file exists already. Otherwise empty it, or its content would count as received
  await (await open(file, isNewFile ? 'wx' : 'w')).close()
  const download = new Download(file, address)
  try {
    await download.receive(rules)
  } catch (error) {
    await download.remove().catch(() => {})
    throw error
  }
}

/** A download that can be interrupted. The received part stays on the disk, and the next `receive` continues it. */
export class Download {
  readonly file: string
  readonly #address: string
  readonly #versionFile: string
  #version = ''
  #isLengthKnown = true

  /** `versionFile` keeps the server's version of the file, so that another process can continue the download. */
  constructor(file: string, address: string, versionFile = '') {
    this.file = file
    this.#address = address
    this.#versionFile = versionFile
  }

  /**
   * Downloads the rest of the file, with reconnects. Throws `DownloadInterrupted` when the connection stays broken, and
   * `AnswerStatus` when the server refuses.
   */
  async receive(rules: DownloadRules): Promise<void> {
    const { timeoutMs, hasAlternatives, signal, messages } = rules
    let lastGain = Date.now()
    for (let failedTries = 0; ; ) {
      const before = await this.#received()
      try {
        return await this.#receiveRest(before, rules)
      } catch (error) {
        signal?.throwIfAborted()
        if (!isTemporary(error)) {
          // A file of unknown length may never end, so don't leave it on a full disk
          if (!this.#isLengthKnown) await this.remove()
          throw error
        }
        const received = await this.#received()
        if (received > before) lastGain = Date.now()
        failedTries = received > before ? 0 : failedTries + 1
        if (Date.now() - lastGain > timeoutMs) throw new DownloadInterrupted(new Error(messages?.noData ?? noData))
        const mustBeginAgain = received === 0 || this.#version === ''
        if (failedTries === 3 || (hasAlternatives && mustBeginAgain)) throw new DownloadInterrupted(error)
        // A wireless network takes some seconds to reconnect
        await wait(300 * 4 ** failedTries, undefined, { signal })
      }
    }
  }

  async remove(): Promise<void> {
    await removeWithRetry(this.file)
    if (this.#versionFile) await removeWithRetry(this.#versionFile)
  }

  async #receiveRest(received: number, rules: DownloadRules): Promise<void> {
    rules.onConnect?.()
    const silence = new SilenceGuard(Math.min(30_000, rules.timeoutMs / 2))
    const signal = rules.signal ? AbortSignal.any([silence.signal, rules.signal]) : silence.signal
    try {
      const response = await this.#request(received, rules, signal)
      if (response) await this.#write(response, response.statusCode === 206 ? received : 0, rules, silence)
    } finally {
      silence.end()
    }
  }

  /** Writes each chunk before the next is read, so that a lost connection doesn't cost received data. */
  async #write(response: IncomingMessage, start: number, rules: DownloadRules, silence: SilenceGuard): Promise<void> {
    const toCome = Number(response.headers['content-length']) || 0
    const length = toCome > 0 ? start + toCome : 0
    this.#isLengthKnown = toCome > 0
    const checkSpace = (received: number) => rules.requireDiskSpace?.(length > 0 ? length - received : 0, received)
    const report = (received: number) => silence.pauseDuring(withinTime(rules.onProgress?.(received, length), rules))
    await checkSpace(start)
    await report(start)
    await this.#keepVersion(versionOf(response))
    const file = await open(this.file, start > 0 ? 'a' : 'w')
    try {
      let received = start
      let nextCheck = received + spaceCheckBytes
      for await (const chunk of chunksOf(response)) {
        await file.appendFile(chunk)
        received += chunk.length
        silence.gain(chunk.length)
        if (received >= nextCheck) {
          nextCheck += spaceCheckBytes
          await checkSpace(received)
        }
        await report(received)
      }
      if (length > 0 && received !== length) throw new DownloadInterrupted(new Error('The answer ended too early'))
    } finally {
      await file.close()
    }
  }

  /**
   * Requests the rest of the file, or the whole file if the server has another version by now. Null when nothing is left.
   */
  async #request(received: number, rules: DownloadRules, signal: AbortSignal): Promise<IncomingMessage | null> {
    const version = received > 0 ? await this.#versionBegun() : ''
    if (!version) return openAddress(this.#address, rules, signal)
    const range = { Range: `bytes=${received}-`, 'If-Range': version }
    const response = await openAddress(this.#address, rules, signal, range).catch(error => {
      if (error instanceof AnswerStatus && error.status === 416) return error
      throw error
    })
    const contentRange = response.headers['content-range'] ?? ''
    const isRefused = response instanceof AnswerStatus
    if (!isRefused && (response.statusCode !== 206 || contentRange.startsWith(`bytes ${received}-`))) return response
    if (contentRange === `bytes */${received}`) return null
    await this.remove()
    throw new DownloadInterrupted(new Error('The server does not have the rest of what was begun'))
  }

  /** Returns the size of the received part. Throws when it can't be read: 0 would overwrite that part. */
  async #received(): Promise<number> {
    return (await statIfThere(this.file))?.size ?? 0
  }

  async #keepVersion(version: string): Promise<void> {
    this.#version = version
    if (this.#versionFile) await replaceFile(this.#versionFile, version)
  }

  async #versionBegun(): Promise<string> {
    if (!this.#versionFile) return this.#version
    const version = (await readIfThere(this.#versionFile)) ?? ''
    // After a power cut, the file can contain zeros
    return /^[ -~]*$/.test(version) ? version : ''
  }
}

const noData = 'The server sends nothing more'

/** Bytes after which the free disk space is checked again. */
const spaceCheckBytes = 64 * 1024 ** 2

async function withinTime(step: Promise<void> | void, { timeoutMs, messages }: DownloadRules): Promise<void> {
  if (!step) return
  await withTimeLimit(step, { milliseconds: timeoutMs, error: () => new Error(messages?.noData ?? noData) })
}

/** Returns the file's version for `If-Range`. Weak ETags don't count: they don't guarantee the same bytes. */
function versionOf({ headers }: IncomingMessage): string {
  return headers.etag?.startsWith('"') ? headers.etag : (headers['last-modified'] ?? '')
}

/** True for errors that may be over at the next try. 408 is a timeout, 429 means too many requests. */
function isTemporary(error: unknown): error is Error {
  if (error instanceof AnswerStatus) return error.status >= 500 || error.status === 408 || error.status === 429
  // A virus scanner may have the file open
  return error instanceof DownloadInterrupted || (error as NodeJS.ErrnoException).code === 'EBUSY'
}

/** Aborts a connection when less than 16 KiB arrive within the given time. */
class SilenceGuard {
  readonly #controller = new AbortController()
  readonly #timer: NodeJS.Timeout
  #gained = 0
  #isPaused = false

  constructor(milliseconds: number) {
    this.#timer = setInterval(() => {
      if (this.#gained < 16 * 1024 && !this.#isPaused) this.#controller.abort()
      this.#gained = 0
    }, milliseconds)
  }

  get signal(): AbortSignal {
    return this.#controller.signal
  }

  /** Doesn't blame the server for the time that `work` takes, such as a question to the user. */
  async pauseDuring(work: Promise<void>): Promise<void> {
    const startedAt = Date.now()
    this.#isPaused = true
    await work
    this.#isPaused = false
    // The current interval had too little time left
    if (Date.now() - startedAt > 1000) this.#gained = Number.POSITIVE_INFINITY
  }

  gain(bytes: number): void {
    this.#gained += bytes
  }

  end(): void {
    clearInterval(this.#timer)
    this.#controller.abort()
  }
}
