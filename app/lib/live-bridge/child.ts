import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { withTimeLimit } from '../../../shared/async/time-limit.ts'
import { isRecord, type UnknownRecord } from '../../../shared/records.ts'
import type { VtsChange } from '../../bridge/events.ts'
import { jsonLine, Lines } from '../backend-lines.ts'
import { maskText } from '../log-masking.ts'
import { type BridgeError, bridgeErrors } from './errors.ts'

export interface BridgeRequest {
  /** Never used twice, not even for another child. */
  readonly id: number
  readonly command: string
  readonly payload: UnknownRecord
}

export interface BridgeChildListener {
  /** Any line proves that the child is alive, also an answer that nobody waits for any more. */
  readonly onLine: () => void
  /** Called before anybody who waits for the child goes on, so what is sent here arrives first. */
  readonly onReady: () => void
  readonly onVtsChange: (change: VtsChange) => void
  readonly onErrorOutput: (text: string) => void
}

/** In characters; lists of items carry their pictures. */
const longestAnswer = 256 * 1024 * 1024

/** One backend process in bridge mode: requests go in as JSON lines, answers come out in any order. */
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
    const lines = new Lines(longestAnswer, line => this.#receive(line))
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

  /** The answer's data, whatever it says about success. After a time-out a late answer is dropped. */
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
   * Ends the process through its own handle and waits for its exit; open requests fail with the reason.
   * The kill is issued before this returns, so a launcher that is itself ending need not wait.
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
    this.#failEverybody(reason)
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

  /** The process itself or one of its pipes is broken. It may still run, so it stays until it is stopped. */
  #failed(error: Error): void {
    if (this.#state === 'stopping' || this.exited) return
    this.#state = 'failed'
    this.#failEverybody(bridgeErrors.processFailed(error))
    if (this.#process.pid === undefined) this.#exited(null, null)
  }

  #exited(code: number | null, signal: string | null): void {
    if (this.exited) return
    this.#state = 'exited'
    this.#failEverybody(bridgeErrors.exited(code, signal, this.#errorOutput))
    this.#exit.resolve()
  }

  #failEverybody(error: BridgeError): void {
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
