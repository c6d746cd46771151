import { closeSync, mkdtempSync, openSync, readSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

type Receive = (bytes: Buffer) => void

/**
 * Receives the output of a process that may outlive the launcher. The process writes into files: a pipe breaks when the
 * launcher ends, and could end the process in the middle of its work.
 */
export class DetachedOutput {
  readonly #folder = mkdtempSync(path.join(os.tmpdir(), 'launcher-output-'))
  readonly #streams: readonly FileStream[]
  readonly #timer: NodeJS.Timeout

  constructor(onOutput: Receive, onErrorOutput: Receive) {
    this.#streams = [
      new FileStream(path.join(this.#folder, 'output'), onOutput),
      new FileStream(path.join(this.#folder, 'errors'), onErrorOutput),
    ]
    // Delete the folder at once: open files work without a name, and nothing is left behind if the launcher crashes.
    this.#removeFolder()
    // Read at most 50 parts at a time, so that endless output can't block the launcher.
    this.#timer = setInterval(() => this.#read(50), 100).unref()
  }

  get stdio(): ['pipe', ...number[]] {
    return ['pipe', ...this.#streams.map(stream => stream.writeEnd)]
  }

  /** Receives the remaining output and closes the files. */
  end(): void {
    clearInterval(this.#timer)
    this.#read(10_000)
    for (const stream of this.#streams) stream.close()
    this.#removeFolder()
  }

  #read(parts: number): void {
    for (const stream of this.#streams) stream.read(parts)
  }

  #removeFolder(): void {
    try {
      rmSync(this.#folder, { recursive: true, force: true })
    } catch {
      // some Windows file systems keep the names of open files until they are closed
    }
  }
}

class FileStream {
  readonly writeEnd: number
  readonly #readEnd: number
  readonly #receive: Receive

  constructor(file: string, receive: Receive) {
    this.writeEnd = openSync(file, 'a')
    this.#readEnd = openSync(file, 'r')
    this.#receive = receive
  }

  read(parts: number): void {
    for (let part = 0; part < parts; part += 1) {
      const buffer = Buffer.alloc(64 * 1024)
      const length = readSync(this.#readEnd, buffer)
      if (length === 0) return
      this.#receive(buffer.subarray(0, length))
    }
  }

  close(): void {
    closeSync(this.writeEnd)
    closeSync(this.#readEnd)
  }
}
