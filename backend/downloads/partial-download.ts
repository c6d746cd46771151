import { createHash } from 'node:crypto'
import { mkdir, open, rm, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { namesIfReadable, statIfReadable, statIfThere } from '../../platform/file-lookup.ts'
import { removeWithRetry, replaceFile } from '../../platform/files.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { recordOf, textOf } from '../../shared/records.ts'
import { ActionFailure } from '../failures.ts'
import { readJsonIfThere } from '../json-file.ts'
import { sha256Of } from '../large-files.ts'
import { AnswerStatus, openAddress, SilenceGuard } from './web.ts'

export interface DownloadWatch {
  onConnect(): void
  /** Receives sizes in bytes, and the speed per second. `total` is 0 when the server doesn't send the size. */
  onProgress(downloaded: number, total: number, speed: number): void
  /** Throws when the disk has less free space than `bytes`. Called before the first write and repeatedly afterwards. */
  requireDiskSpace(bytes: number): Promise<void>
}

/** A download that can be interrupted. The received part stays on the disk, and the next `complete` continues it. */
export class PartialDownload {
  readonly file: string
  readonly #address: URL
  #isLengthKnown = true

  /** `content` identifies the file, such as its hash: some servers use another address for it each time. */
  constructor(folder: string, address: URL, content: string) {
    const name = createHash('sha256').update(content).digest('hex').slice(0, 24)
    this.file = path.join(folder, `${name}.part`)
    this.#address = address
  }

  /** Downloads the rest of the file, with reconnects. Fails after `timeoutSeconds` without new data. */
  async complete(timeoutSeconds: number, watch: DownloadWatch): Promise<void> {
    await mkdir(path.dirname(this.file), { recursive: true })
    let lastGain = Date.now()
    for (let failedAttempts = 0; ; ) {
      const before = await this.#received()
      try {
        return await this.#downloadRest(before, watch)
      } catch (error) {
        if (isRefusal(error)) throw notOffered()
        // A file of unknown size may never end, so don't leave it on a full disk
        if (isFinal(error) && !this.#isLengthKnown) await this.remove()
        if (isFinal(error)) throw error
        const hasGained = (await this.#received()) > before
        if (hasGained) lastGain = Date.now()
        failedAttempts = hasGained ? 0 : failedAttempts + 1
        if (failedAttempts === 3 || Date.now() - lastGain > timeoutSeconds * 1000) throw interrupted()
        // A wireless network takes some seconds to reconnect
        await delay(300 * 4 ** failedAttempts)
      }
    }
  }

  sha256(): Promise<string> {
    return sha256Of(this.file)
  }

  async remove(): Promise<void> {
    await removeWithRetry(this.file)
    await removeWithRetry(this.#versionFile)
    await rmdir(path.dirname(this.file)).catch(() => {}) // the folder may contain other downloads
  }

  async #downloadRest(received: number, watch: DownloadWatch): Promise<void> {
    watch.onConnect()
    const silence = new SilenceGuard()
    try {
      const response = await this.#ask(received, silence.signal)
      if (response === 'nothing left') return
      const start = response.status === 206 ? received : 0
      const length = Number(response.headers.get('content-length'))
      this.#isLengthKnown = length > 0
      const diskSpace = new DiskSpaceWatch(length, watch)
      await diskSpace.look(0)
      await replaceFile(this.#versionFile, JSON.stringify({ version: versionOf(response) }))
      const total = length > 0 ? start + length : 0
      const meter = new SpeedMeter((gained, speed) => watch.onProgress(start + gained, total, speed))
      await this.#write(response, start, async bytes => {
        silence.gain(bytes)
        meter.add(bytes)
        await diskSpace.look(bytes)
      })
      if (total > 0 && (await this.#received()) !== total) throw new Error('The answer ended too early')
    } finally {
      silence.end()
    }
  }

  /** Writes each chunk before the next is read, so that a lost connection doesn't cost received data. */
  async #write({ body }: Response, start: number, onChunk: (bytes: number) => Promise<void>): Promise<void> {
    const file = await open(this.file, start > 0 ? 'a' : 'w')
    try {
      for await (const chunk of body ?? []) {
        await file.appendFile(chunk)
        await onChunk(chunk.length)
      }
    } finally {
      await file.close()
    }
  }

  /** Requests the rest of the file. Requests the whole file when the server has another version by now. */
  async #ask(received: number, signal: AbortSignal): Promise<Response | 'nothing left'> {
    const version = received > 0 ? await this.#versionBegun() : ''
    if (!version) return openAddress(this.#address, {}, signal)
    const range = { Range: `bytes=${received}-`, 'If-Range': version }
    const response = await openAddress(this.#address, range, signal).catch(error => {
      if (error instanceof AnswerStatus && error.status === 416) return error.headers
      throw error
    })
    const offered = response instanceof Response ? response.headers : response
    const contentRange = offered.get('content-range') ?? ''
    if (response instanceof Response && (response.status !== 206 || contentRange.startsWith(`bytes ${received}-`))) {
      return response
    }
    if (contentRange === `bytes */${received}`) return 'nothing left'
    await this.remove()
    throw new Error('The server does not have the rest of what was begun')
  }

  /** Returns the size of the received part. Throws when it can't be read: 0 would overwrite that part. */
  async #received(): Promise<number> {
    return (await statIfThere(this.file))?.size ?? 0
  }

  get #versionFile(): string {
    return `${this.file}.json`
  }

  async #versionBegun(): Promise<string> {
    return textOf(recordOf(await readJsonIfThere(this.#versionFile)).version)
  }
}

/** Deletes interrupted downloads that are older than a week. If one can't be deleted, the next call tries again. */
export async function removeStaleDownloads(folder: string): Promise<void> {
  for (const name of await namesIfReadable(folder)) {
    const part = path.join(folder, name)
    const entry = await statIfReadable(part)
    const isStale = entry !== null && Date.now() - entry.mtimeMs > 7 * 24 * 60 * 60_000
    if (isStale) await rm(part, { force: true }).catch(() => {})
  }
}

/** Returns the file's version for `If-Range`. Weak ETags don't count: they don't guarantee the same bytes. */
function versionOf({ headers }: Response): string {
  const etag = headers.get('etag') ?? ''
  return etag.startsWith('"') ? etag : (headers.get('last-modified') ?? '')
}

/** Checks the free disk space repeatedly during a download: the user may be recording on the same disk. */
class DiskSpaceWatch {
  readonly #length: number
  readonly #watch: DownloadWatch
  #gained = 0
  #nextLook = 0

  /** `length` is 0 when the server doesn't send it. */
  constructor(length: number, watch: DownloadWatch) {
    this.#length = length
    this.#watch = watch
  }

  async look(gained: number): Promise<void> {
    this.#gained += gained
    if (this.#gained < this.#nextLook) return
    this.#nextLook = this.#gained + 64 * 1024 ** 2
    await this.#watch.requireDiskSpace(this.#length > 0 ? this.#length - this.#gained : minFreeBytes)
  }
}

/** Bytes that must stay free during a download of unknown length. */
const minFreeBytes = 512 * 1024 ** 2

/** Reports the received bytes and the speed, at most five times per second. */
class SpeedMeter {
  readonly #report: (gained: number, speed: number) => void
  readonly #begun = Date.now()
  #gained = 0
  #lastReport = 0

  constructor(report: (gained: number, speed: number) => void) {
    this.#report = report
  }

  add(bytes: number): void {
    this.#gained += bytes
    const now = Date.now()
    if (now - this.#lastReport < 200) return
    this.#lastReport = now
    this.#report(this.#gained, Math.round(this.#gained / Math.max(0.2, (now - this.#begun) / 1000)))
  }
}

/** True for errors that would occur again at the next try. */
function isFinal(error: unknown): boolean {
  const isOfDisk = /^E(NOSPC|ACCES|PERM|ROFS|DQUOT)$/.test((error as NodeJS.ErrnoException).code ?? '')
  return error instanceof ActionFailure || isOfDisk
}

/** True when the server refuses the request permanently. 408 (timeout) and 429 (too many requests) are temporary. */
function isRefusal(error: unknown): boolean {
  if (!(error instanceof AnswerStatus)) return false
  return error.status >= 400 && error.status < 500 && error.status !== 408 && error.status !== 429
}

function notOffered(): ActionFailure {
  return new ActionFailure({
    zh: '服务器上暂时找不到该文件，请稍后再试',
    en: 'The server does not have this file at the moment; try again later',
    ja: 'サーバーに今このファイルがありません。後でもう一度お試しください',
  })
}

function interrupted(): ActionFailure {
  return new ActionFailure({
    zh: '下载中断，请检查网络后重试，已下载的部分会保留',
    en: 'The download broke off; check your connection and try again. What has arrived is kept',
    ja: 'ダウンロードが中断しました。接続を確認してもう一度お試しください。受信済みの部分は保持されます',
  })
}
