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

interface PendingCommand {
  readonly method: string
  readonly sessionId: string | undefined
  readonly resolve: (result: never) => void
  readonly reject: (error: Error) => void
}

/**
 * Largest message to the browser, in bytes. After one above 100 MiB, the browser closes the pipe and runs on, out of
 * our control.
 */
const maxMessageBytes = 99 * 1024 * 1024

/** The connection to a browser: JSON messages, each ended by a zero byte. */
export class ProtocolPipe {
  readonly closed: Promise<void>
  readonly #output: Writable
  readonly #events = new EventEmitter()
  readonly #pending = new Map<number, PendingCommand>()
  #isClosed = false
  #lastId = 0
  #partialMessage: Buffer[] = []

  constructor(output: Writable, input: Readable) {
    this.#output = output
    output.on('error', () => {})
    input.on('error', () => {})
    input.on('data', (chunk: Buffer) => this.#read(chunk))
    this.closed = new Promise(resolve => {
      input.once('close', () => {
        this.#isClosed = true
        this.#rejectPending(() => true)
        resolve()
      })
    })
  }

  /** Returns the connection to one target of the browser. Without an id, to the browser itself. */
  session(id?: string): ProtocolSession {
    return new ProtocolSession(this, this.#events, id)
  }

  send(sessionId: string | undefined, method: string, params: unknown): Promise<never> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId
      const message = Buffer.from(`${JSON.stringify({ id, method, params, sessionId })}\0`)
      if (message.length > maxMessageBytes) return reject(new Error(`${method}: the message is too large`))
      if (this.#isClosed) return reject(closedTargetError(method))
      this.#pending.set(id, { method, sessionId, resolve, reject })
      this.#output.write(message)
    })
  }

  #read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...this.#partialMessage, chunk.subarray(start, end)]).toString()
      this.#partialMessage = []
      start = end + 1
      // Handle each message in a task of its own: a listener that throws must not cost the messages after it
      queueMicrotask(() => this.#receive(JSON.parse(text)))
    }
    if (start < chunk.length) this.#partialMessage.push(chunk.subarray(start))
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const pending = this.#pending.get(message.id)
      this.#pending.delete(message.id)
      if (message.error) pending?.reject(new Error(`${pending.method}: ${message.error.message}`))
      else pending?.resolve(message.result as never)
      return
    }
    if (message.method === 'Target.detachedFromTarget') {
      this.#rejectPending(pending => pending.sessionId !== undefined && pending.sessionId === message.params?.sessionId)
    }
    this.#events.emit(eventName(message.sessionId, message.method ?? ''), message.params)
  }

  /** Rejects the commands whose target is gone, since their answers will never come. */
  #rejectPending(isLost: (pending: PendingCommand) => boolean): void {
    for (const [id, pending] of this.#pending) {
      if (!isLost(pending)) continue
      this.#pending.delete(id)
      pending.reject(closedTargetError(pending.method))
    }
  }
}

/** Sends commands to one target of the browser, or to the browser itself, and receives their events. */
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

  /** Sends a command without waiting for its answer. Only for commands that fail only when their target is gone. */
  sendAndForget<Name extends keyof Commands>(method: Name, ...params: Commands[Name]['paramsType']): void {
    this.send(method, ...params).catch(() => {})
  }

  on<Name extends keyof Events>(event: Name, listener: (...details: Events[Name]) => void): void {
    this.#events.on(eventName(this.#id, event), listener)
  }
}

function eventName(sessionId: string | undefined, method: string): string {
  return `${sessionId ?? ''} ${method}`
}

function closedTargetError(method: string): Error {
  return new Error(`${method}: the window is gone`)
}
