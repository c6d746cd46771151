import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

interface Message {
  readonly id?: number
  readonly sessionId?: string
  readonly method?: string
  readonly params?: { readonly sessionId?: string }
  readonly result?: unknown
  readonly error?: { readonly message: string }
}

interface Waiting {
  readonly method: string
  readonly sessionId: string | undefined
  readonly resolve: (result: never) => void
  readonly reject: (error: Error) => void
}

/** On a single message over 100 MiB the browser closes the pipe and runs on out of reach. */
const largestMessage = 99 * 1024 * 1024

/** The connection to a browser: JSON messages, each ended by a zero byte. */
export class ProtocolPipe {
  readonly closed: Promise<void>
  readonly #output: Writable
  readonly #events = new EventEmitter()
  readonly #waiting = new Map<number, Waiting>()
  #isClosed = false
  #lastId = 0
  #begun: Buffer[] = []

  constructor(output: Writable, input: Readable) {
    this.#output = output
    output.on('error', () => {})
    input.on('error', () => {})
    input.on('data', (chunk: Buffer) => this.#read(chunk))
    this.closed = new Promise(resolve => {
      input.once('close', () => {
        this.#isClosed = true
        this.#giveUp(() => true)
        resolve()
      })
    })
  }

  /** Without an id: the browser itself. */
  session(id?: string): ProtocolSession {
    return new ProtocolSession(this, this.#events, id)
  }

  send(sessionId: string | undefined, method: string, params: unknown): Promise<never> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId
      const message = Buffer.from(`${JSON.stringify({ id, method, params, sessionId })}\0`)
      if (message.length > largestMessage) return reject(new Error(`${method}: the message is too large`))
      if (this.#isClosed) return reject(goneError(method))
      this.#waiting.set(id, { method, sessionId, resolve, reject })
      this.#output.write(message)
    })
  }

  #read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...this.#begun, chunk.subarray(start, end)]).toString()
      this.#begun = []
      start = end + 1
      // each apart: a listener that throws must not cost the messages behind it
      queueMicrotask(() => this.#receive(JSON.parse(text)))
    }
    if (start < chunk.length) this.#begun.push(chunk.subarray(start))
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const waiting = this.#waiting.get(message.id)
      this.#waiting.delete(message.id)
      if (message.error) waiting?.reject(new Error(`${waiting.method}: ${message.error.message}`))
      else waiting?.resolve(message.result as never)
      return
    }
    if (message.method === 'Target.detachedFromTarget') {
      this.#giveUp(waiting => waiting.sessionId !== undefined && waiting.sessionId === message.params?.sessionId)
    }
    this.#events.emit(eventName(message.sessionId, message.method ?? ''), message.params)
  }

  /** No answer comes any more from a target that is gone. */
  #giveUp(isLost: (waiting: Waiting) => boolean): void {
    for (const [id, waiting] of this.#waiting) {
      if (!isLost(waiting)) continue
      this.#waiting.delete(id)
      waiting.reject(goneError(waiting.method))
    }
  }
}

/** Commands and events of one target, or of the browser itself. */
export class ProtocolSession {
  readonly #pipe: ProtocolPipe
  readonly #events: EventEmitter
  readonly #id: string | undefined

  constructor(pipe: ProtocolPipe, events: EventEmitter, id: string | undefined) {
    this.#pipe = pipe
    this.#events = events
    this.#id = id
  }

  send<Name extends keyof Commands>(
    method: Name,
    ...params: Commands[Name]['paramsType']
  ): Promise<Commands[Name]['returnType']> {
    return this.#pipe.send(this.#id, method, params[0])
  }

  /** For commands that fail only when their target is gone. */
  tell<Name extends keyof Commands>(method: Name, ...params: Commands[Name]['paramsType']): void {
    this.send(method, ...params).catch(() => {})
  }

  on<Name extends keyof Events>(event: Name, listener: (...details: Events[Name]) => void): void {
    this.#events.on(eventName(this.#id, event), listener)
  }
}

function eventName(sessionId: string | undefined, method: string): string {
  return `${sessionId ?? ''} ${method}`
}

function goneError(method: string): Error {
  return new Error(`${method}: the window is gone`)
}
