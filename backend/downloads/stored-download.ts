import { createHash } from 'node:crypto'
import { mkdir, rm, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { Download } from '../../platform/download.ts'
import { namesIfReadable, statIfReadable } from '../../platform/file-lookup.ts'
import { AnswerStatus, DownloadInterrupted } from '../../platform/web-request.ts'
import { ActionFailure } from '../failures.ts'
import { sha256Of } from '../large-files.ts'
import { packageAddress } from './package-address.ts'

export interface DownloadWatch {
  onConnect(): void
  /** Receives sizes in bytes, and the speed per second. `total` is 0 when the server doesn't send the size. */
  onProgress(downloaded: number, total: number, speed: number): void
  /** Throws when the disk has less free space than `bytes`. Called before the first write and repeatedly afterwards. */
  requireDiskSpace(bytes: number): Promise<void>
}

/** A download in a folder for unfinished ones, where the next command finds it and continues it. */
export class StoredDownload extends Download {
  /** `content` identifies the file, such as its hash: some servers use another address for it each time. */
  constructor(folder: string, address: URL, content: string) {
    const name = createHash('sha256').update(content).digest('hex').slice(0, 24)
    const file = path.join(folder, `${name}.part`)
    super(file, address.href, `${file}.version`)
  }

  /** Downloads the rest of the file. Fails with a text for the user, also after `timeoutSeconds` without new data. */
  async complete(timeoutSeconds: number, watch: DownloadWatch): Promise<void> {
    await mkdir(path.dirname(this.file), { recursive: true })
    const meter = new SpeedMeter(watch)
    const rules = {
      addressOf: packageAddress,
      timeoutMs: timeoutSeconds * 1000,
      onConnect() {
        watch.onConnect()
        meter.restart()
      },
      requireDiskSpace: (toCome: number) => watch.requireDiskSpace(toCome || minFreeBytes),
      onProgress: (received: number, total: number) => meter.report(received, total),
    }
    await this.receive(rules).catch(error => {
      if (error instanceof AnswerStatus) throw notOffered()
      throw error instanceof DownloadInterrupted ? interrupted() : error
    })
  }

  sha256(): Promise<string> {
    return sha256Of(this.file)
  }

  override async remove(): Promise<void> {
    await super.remove()
    await rmdir(path.dirname(this.file)).catch(() => {}) // the folder may contain other downloads
  }
}

/** Bytes that must stay free during a download of unknown length. */
const minFreeBytes = 512 * 1024 ** 2

/** Deletes interrupted downloads that are older than a week. If one can't be deleted, the next call tries again. */
export async function removeStaleDownloads(folder: string): Promise<void> {
  for (const name of await namesIfReadable(folder)) {
    const part = path.join(folder, name)
    const entry = await statIfReadable(part)
    const isStale = entry !== null && Date.now() - entry.mtimeMs > 7 * 24 * 60 * 60_000
    if (isStale) await rm(part, { force: true }).catch(() => {})
  }
}

/** Reports the received bytes and the speed of the current connection, at most five times per second. */
class SpeedMeter {
  readonly #watch: DownloadWatch
  #begun = 0
  #start: number | undefined
  #lastReport = 0

  constructor(watch: DownloadWatch) {
    this.#watch = watch
  }

  restart(): void {
    this.#begun = Date.now()
    this.#start = undefined
  }

  report(received: number, total: number): void {
    this.#start ??= received
    const now = Date.now()
    if (received === this.#start || now - this.#lastReport < 200) return
    this.#lastReport = now
    const seconds = Math.max(0.2, (now - this.#begun) / 1000)
    this.#watch.onProgress(received, total, Math.round((received - this.#start) / seconds))
  }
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
