import { createHash } from 'node:crypto'
import { mkdir, open, readdir, rm, rmdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { removePatiently, replaceFile } from '../../platform/files.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { readJsonFile } from '../json-file.ts'
import { sha256Of } from '../large-files.ts'
import { ServiceFailure } from '../services/failures.ts'
import { ActionFailure } from '../vts/errors.ts'
import { AnswerStatus, openAddress, SilenceGuard } from './web.ts'

export interface DownloadWatch {
  onConnect(): void
  /** Bytes, and bytes for each second. A total of 0: the server does not tell. */
  onProgress(downloaded: number, total: number, speed: number): void
  /** Called before the first byte is written, and now and then afterwards. Throws when there is no room for so many. */
  requireRoom(bytes: number): Promise<void>
}

/** A file on its way. What has arrived stays between two runs, and the next one goes on from there. */
export class PartialDownload {
  readonly file: string
  readonly #address: URL
  #isLengthKnown = true

  /** `content` is the same text for the same file alone: some servers offer it at another address each time. */
  constructor(folder: string, address: URL, content: string) {
    const name = createHash('sha256').update(content).digest('hex').slice(0, 24)
    this.file = path.join(folder, `${name}.part`)
    this.#address = address
  }

  /** Bridges breaks of the connection as long as bytes keep coming. Gives up after `patience` seconds without any. */
  async complete(patience: number, watch: DownloadWatch): Promise<void> {
    await mkdir(path.dirname(this.file), { recursive: true })
    let lastGain = Date.now()
    for (let fruitless = 0; ; ) {
      const before = await this.#received()
      try {
        return await this.#goOn(before, watch)
      } catch (error) {
        if (isRefusal(error)) throw notOffered()
        // what may never come to an end is not kept on a full disk
        if (isFinal(error) && !this.#isLengthKnown) await this.remove()
        if (isFinal(error)) throw error
        const hasGained = (await this.#received()) > before
        if (hasGained) lastGain = Date.now()
        fruitless = hasGained ? 0 : fruitless + 1
        if (fruitless === 3 || Date.now() - lastGain > patience * 1000) throw brokenOff()
        // a wireless network takes some seconds to come back
        await delay(300 * 4 ** fruitless)
      }
    }
  }

  sha256(): Promise<string> {
    return sha256Of(this.file)
  }

  async remove(): Promise<void> {
    await removePatiently(this.file)
    await removePatiently(this.#noteFile)
    await rmdir(path.dirname(this.file)).catch(() => {}) // others may be on their way
  }

  async #goOn(received: number, watch: DownloadWatch): Promise<void> {
    watch.onConnect()
    const silence = new SilenceGuard()
    try {
      const response = await this.#ask(received, silence.signal)
      if (response === 'nothing left') return
      const start = response.status === 206 ? received : 0
      const length = Number(response.headers.get('content-length'))
      this.#isLengthKnown = length > 0
      const room = new RoomWatch(length, watch)
      await room.look(0)
      await replaceFile(this.#noteFile, JSON.stringify({ version: versionOf(response) }))
      const total = length > 0 ? start + length : 0
      const meter = new SpeedMeter((gained, speed) => watch.onProgress(start + gained, total, speed))
      await this.#write(response, start, async bytes => {
        silence.gain(bytes)
        meter.add(bytes)
        await room.look(bytes)
      })
      if (total > 0 && (await this.#received()) !== total) throw new Error('The answer ended too early')
    } finally {
      silence.end()
    }
  }

  /** Each piece is on the disk before the next one is asked for: what has come is kept when the connection breaks. */
  async #write({ body }: Response, start: number, onPiece: (bytes: number) => Promise<void>): Promise<void> {
    const file = await open(this.file, start > 0 ? 'a' : 'w')
    try {
      for await (const piece of body ?? []) {
        await file.appendFile(piece)
        await onPiece(piece.length)
      }
    } finally {
      await file.close()
    }
  }

  /** Asks for the rest alone, as long as the server still has the file that was begun. */
  async #ask(received: number, signal: AbortSignal): Promise<Response | 'nothing left'> {
    const version = received > 0 ? await this.#versionBegun() : ''
    if (!version) return openAddress(this.#address, {}, signal)
    const range = { Range: `bytes=${received}-`, 'If-Range': version }
    const response = await openAddress(this.#address, range, signal).catch(error => {
      if (error instanceof AnswerStatus && error.status === 416) return error.headers
      throw error
    })
    const offered = response instanceof Response ? response.headers : response
    const place = offered.get('content-range') ?? ''
    if (response instanceof Response && (response.status !== 206 || place.startsWith(`bytes ${received}-`))) {
      return response
    }
    if (place === `bytes */${received}`) return 'nothing left'
    await this.remove()
    throw new Error('The server does not have the rest of what was begun')
  }

  async #received(): Promise<number> {
    return stat(this.file).then(
      ({ size }) => size,
      () => 0,
    )
  }

  get #noteFile(): string {
    return `${this.file}.json`
  }

  async #versionBegun(): Promise<string> {
    const note = await readJsonFile(this.#noteFile)
    return isRecord(note) ? textOf(note.version) : ''
  }
}

/** Parts of files that nobody has gone on with for a week. One that cannot be removed now goes the next time. */
export async function removeStaleDownloads(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const part = path.join(folder, name)
    const { mtimeMs } = await stat(part).catch(() => ({ mtimeMs: Date.now() }))
    if (Date.now() - mtimeMs > 7 * 24 * 60 * 60_000) await rm(part, { force: true }).catch(() => {})
  }
}

/** By this the server knows whether it still offers the same file. A weak mark does not promise the same bytes. */
function versionOf({ headers }: Response): string {
  const mark = headers.get('etag') ?? ''
  return mark.startsWith('"') ? mark : (headers.get('last-modified') ?? '')
}

/** Looks for room at the start and again and again: the user may be recording on the same disk. */
class RoomWatch {
  readonly #length: number
  readonly #watch: DownloadWatch
  #gained = 0
  #nextLook = 0

  /** A length of 0: the server does not tell. */
  constructor(length: number, watch: DownloadWatch) {
    this.#length = length
    this.#watch = watch
  }

  async look(gained: number): Promise<void> {
    this.#gained += gained
    if (this.#gained < this.#nextLook) return
    this.#nextLook = this.#gained + 64 * 1024 ** 2
    await this.#watch.requireRoom(this.#length > 0 ? this.#length - this.#gained : leftFree)
  }
}

/** What a download of unknown length leaves on the disk. */
const leftFree = 512 * 1024 ** 2

/** Tells how much has come, and how fast, a few times a second. */
class SpeedMeter {
  readonly #tell: (gained: number, speed: number) => void
  readonly #begun = Date.now()
  #gained = 0
  #told = 0

  constructor(tell: (gained: number, speed: number) => void) {
    this.#tell = tell
  }

  add(bytes: number): void {
    this.#gained += bytes
    const now = Date.now()
    if (now - this.#told < 200) return
    this.#told = now
    this.#tell(this.#gained, Math.round(this.#gained / Math.max(0.2, (now - this.#begun) / 1000)))
  }
}

/** Another try would end in the same way. */
function isFinal(error: unknown): boolean {
  const isOfDisk = /^E(NOSPC|ACCES|PERM|ROFS|DQUOT)$/.test((error as NodeJS.ErrnoException).code ?? '')
  return error instanceof ActionFailure || error instanceof ServiceFailure || isOfDisk
}

/** "Too slow" and "too many requests" pass; whoever asks for something that isn't there is answered so again. */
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

function brokenOff(): ActionFailure {
  return new ActionFailure({
    zh: '下载中断，请检查网络后重试，已下载的部分会保留',
    en: 'The download broke off; check your connection and try again. What has arrived is kept',
    ja: 'ダウンロードが中断しました。接続を確認してもう一度お試しください。受信済みの部分は保持されます',
  })
}
