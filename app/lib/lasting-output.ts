import { closeSync, mkdtempSync, openSync, readSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

type Receive = (bytes: Buffer) => void

/**
 * Output streams of a command that may outlive the launcher. They are files, since a pipe breaks when its reader ends,
 * and a program that writes into a broken pipe may die in the middle of its work.
 */
export class LastingOutput {
  readonly #folder: string
  readonly #streams: { file: number; position: number; receive: Receive }[] = []
  readonly stdio: ['ignore', number, number]
  #timer: NodeJS.Timeout | undefined

  constructor(action: string) {
    this.#folder = mkdtempSync(path.join(os.tmpdir(), `launcher-${action}-`))
    this.stdio = ['ignore', this.#open('output'), this.#open('errors')]
  }

  follow(output: Receive, errors: Receive): void {
    for (const [name, receive] of [
      ['output', output],
      ['errors', errors],
    ] as const) {
      this.#streams.push({ file: openSync(path.join(this.#folder, name), 'r'), position: 0, receive })
    }
    this.#timer = setInterval(() => this.#readNew(), 100).unref()
  }

  /** Reads the rest and removes the files. */
  end(): void {
    clearInterval(this.#timer)
    this.#readNew()
    for (const file of [this.stdio[1], this.stdio[2], ...this.#streams.map(stream => stream.file)]) closeSync(file)
    rmSync(this.#folder, { recursive: true, force: true })
  }

  #open(name: string): number {
    return openSync(path.join(this.#folder, name), 'a')
  }

  #readNew(): void {
    const buffer = Buffer.alloc(64 * 1024)
    for (const stream of this.#streams) {
      for (;;) {
        const length = readSync(stream.file, buffer, 0, buffer.length, stream.position)
        if (length === 0) break
        stream.position += length
        stream.receive(Buffer.from(buffer.subarray(0, length)))
      }
    }
  }
}
