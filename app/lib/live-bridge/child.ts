import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { withTimeLimit } from '../../../shared/async/time-limit.ts'
import { isRecord, textOf, type UnknownRecord } from '../../../shared/records.ts'
import type { VtsChange } from '../../bridge/events.ts'
import { jsonLine, LineSplitter } from '../backend-lines.ts'
import { maskText } from '../log-masking.ts'
import { type BridgeError, bridgeErrors } from './errors.ts'

export interface BridgeRequest {
  /** Unique for all children, so that a late answer can't be taken for another request's. */
  readonly id: number
  readonly command: string
  readonly payload: UnknownRecord
}

export interface BridgeChildListener {
  /** Called for each line of output, which proves that the child is alive. */
  readonly onLine: () => void
  /** Called before `waitUntilReady` resolves, so that what is sent here arrives first. */
  readonly onReady: () => void
  readonly onVtsChange: (change: VtsChange) => void
  readonly onBackgroundChange: (name: string) => void
  readonly onItemsChange: () => void
  readonly onErrorOutput: (text: string) => void
}

/** In characters. Lists of items contain their images. */
const maxAnswerLength = 256 * 1024 * 1024

/** A backend process in bridge mode. It gets requests as JSON lines and answers them in any order. */
export class BridgeChild {
  readonly #process: ChildProcessWithoutNullStreams
  readonly #listener: BridgeChildListener
  readonly #requests = new Map<unknown, PromiseWithResolvers<unknown>>()
  readonly #readiness = Promise.withResolvers<void>()
  readonly #exit = Promise.withResolvers<void>()
  #errorOutput: readonly string[] = []
  #state: 'starting' | 'ready' | 'failed' | 'stopping' | 'exited' = 'starting'
  #stop: Promise<void> | undefined

  constructor(process: ChildProcessWithoutNullStreams, listener: BridgeChildListener) {
    this.#process = process
    this.#listener = listener
    this.#readiness.promise.catch(() => {})
    process.on('exit', (code, signal) => this.#exited(code, signal))
    process.on('close', (code, signal) => this.#exited(code, signal))
    for (const source of [process, process.stdin, process.stdout, process.stderr]) {
      source.on('error', error => this.#failed(error))
    }
    const lines = new LineSplitter(maxAnswerLength, line => this.#receive(line))
    process.stdout.setEncoding('utf8')
    process.stdout.on('data', (text: string) => lines.add(text))
    process.stderr.setEncoding('utf8')
    process.stderr.on('data', (chunk: string) => this.#keepErrorOutput(maskText(chunk.trim())))
  }

  get ready(): boolean {
    return this.#state === 'ready'
  }

  get exited(): boolean {
    return this.#state === 'exited'
  }

  waitUntilReady(milliseconds: number): Promise<void> {
    return withTimeLimit(this.#readiness.promise, { milliseconds, error: bridgeErrors.notReadyInTime })
  }

  /** Returns the `data` of the answer, also of a failure. An answer that comes after the timeout is dropped. */
  async send(request: BridgeRequest, milliseconds: number): Promise<unknown> {
    if (!this.ready || !this.#process.stdin.writable) throw bridgeErrors.unavailable()
    const line = jsonLine(request)
    const answer = Promise.withResolvers<unknown>()
    this.#requests.set(request.id, answer)
    this.#process.stdin.write(line, error => error && answer.reject(bridgeErrors.writeFailed(error)))
    try {
      return await withTimeLimit(answer.promise, { milliseconds, error: bridgeErrors.noAnswerInTime })
    } finally {
      this.#requests.delete(request.id)
    }
  }

  /**
   * Kills the process and waits for its exit. Open requests fail with `reason`. The kill signal is sent before this
   * returns, so a launcher that is quitting needn't wait.
   */
  stop(reason: BridgeError, milliseconds: number): Promise<void> {
    if (this.exited) return Promise.resolve()
    this.#stop ??= this.#terminate(reason, milliseconds).finally(() => {
      this.#stop = undefined
    })
    return this.#stop
  }

  async #terminate(reason: BridgeError, milliseconds: number): Promise<void> {
    this.#state = 'stopping'
    this.#failAll(reason)
    this.#process.stdin.destroy()
    try {
      this.#process.kill()
    } catch (error) {
      throw bridgeErrors.cannotTerminate(error)
    }
    await withTimeLimit(this.#exit.promise, { milliseconds, error: bridgeErrors.notGoneInTime })
  }

  #receive(line: string): void {
    if (this.#state === 'stopping' || this.exited) return
    const message = parseLine(line)
    if (message === undefined) return
    this.#listener.onLine()
    if (!isRecord(message)) return
    if (message.type === 'ready') this.#becomeReady()
    if (message.type === 'vts') this.#listener.onVtsChange({ isConnected: message.isConnected === true })
    if (message.type === 'background') this.#listener.onBackgroundChange(textOf(message.name))
    if (message.type === 'items') this.#listener.onItemsChange()
    if (message.type === 'response') {
      this.#requests.get(message.id)?.resolve(message.data || { success: Boolean(message.success) })
    }
  }

  #becomeReady(): void {
    this.#state = 'ready'
    this.#listener.onReady()
    this.#readiness.resolve()
  }

  #keepErrorOutput(text: string): void {
    if (!text) return
    this.#errorOutput = [...this.#errorOutput, text].slice(-3)
    this.#listener.onErrorOutput(text)
  }

  /** Called when the process or one of its pipes reports an error. The process may still run until `stop` is called. */
  #failed(error: Error): void {
    if (this.#state === 'stopping' || this.exited) return
    this.#state = 'failed'
    this.#failAll(bridgeErrors.processFailed(error))
    if (this.#process.pid === undefined) this.#exited(null, null)
  }

  #exited(code: number | null, signal: string | null): void {
    if (this.exited) return
    this.#state = 'exited'
    this.#failAll(bridgeErrors.exited(code, signal, this.#errorOutput))
    this.#exit.resolve()
  }

  #failAll(error: BridgeError): void {
    this.#readiness.reject(error)
    for (const request of this.#requests.values()) request.reject(error)
  }
}

function parseLine(line: string): unknown {
  try {
    return JSON.parse(line)
  } catch {
    return undefined
  }
}
