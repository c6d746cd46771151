import { WebSocket } from 'ws'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { ApiClosed, ConnectionLost, VtsRefusal } from './errors.ts'
import type { AnswerOf, DataOf, RequestType } from './requests.ts'

export interface ConnectionListener {
  event(name: string, data: UnknownRecord): void
  /** Once, also after a close of our own. */
  closed(): void
}

/** One WebSocket to the plugin API. Once closed it stays closed, and what was waiting has failed. */
export class Connection {
  readonly port: number
  readonly #socket: WebSocket
  readonly #listener: ConnectionListener
  readonly #waiting = new Map<string, Waiting>()
  #lastId = 0
  #hasEnded = false

  /** Throws `ConnectionLost` when nobody listens on the port. */
  static async open(port: number, milliseconds: number, listener: ConnectionListener): Promise<Connection> {
    const socket = await openSocket(port, milliseconds)
    return new Connection(port, socket, listener)
  }

  private constructor(port: number, socket: WebSocket, listener: ConnectionListener) {
    this.port = port
    this.#socket = socket
    this.#listener = listener
    socket.on('message', text => this.#receive(String(text)))
    socket.on('close', () => this.#end())
  }

  get isOpen(): boolean {
    return this.#socket.readyState === WebSocket.OPEN
  }

  /** Answers may overtake each other. A limit that runs out leaves the connection alone: VTube Studio may just be busy. */
  request<Type extends RequestType>(type: Type, data: DataOf<Type>, milliseconds: number): Promise<AnswerOf<Type>> {
    return new Promise((resolve, reject) => {
      if (!this.isOpen || milliseconds <= 0) {
        reject(new ConnectionLost(`${type} was not sent`))
        return
      }
      this.#lastId += 1
      const requestID = String(this.#lastId)
      const timer = setTimeout(() => {
        this.#waiting.delete(requestID)
        reject(new ConnectionLost(`${type} has had no answer for ${Math.round(milliseconds)} ms`))
      }, milliseconds)
      this.#waiting.set(requestID, { timer, reject, resolve: answer => resolve(answer as AnswerOf<Type>) })
      this.#socket.send(JSON.stringify({ ...envelope, requestID, messageType: type, data }))
    })
  }

  close(): void {
    this.#socket.close()
    // A hanging VTube Studio never agrees to the end, and the process would wait for it.
    setTimeout(() => this.#socket.terminate(), 500).unref()
    this.#end()
  }

  #receive(text: string): void {
    const message = parseMessage(text)
    if (!message) return
    const { requestID, messageType, data } = message
    const waiting = this.#waiting.get(requestID)
    if (messageType.endsWith('Event')) {
      this.#listener.event(messageType, data)
    } else if (waiting) {
      clearTimeout(waiting.timer)
      this.#waiting.delete(requestID)
      if (messageType === 'APIError') waiting.reject(new VtsRefusal(Number(data.errorID), textOf(data.message)))
      else waiting.resolve(data)
    }
  }

  #end(): void {
    if (this.#hasEnded) return
    this.#hasEnded = true
    this.#socket.removeAllListeners('message')
    for (const { timer, reject } of this.#waiting.values()) {
      clearTimeout(timer)
      reject(new ConnectionLost('VTube Studio closed the connection'))
    }
    this.#waiting.clear()
    this.#listener.closed()
  }
}

const envelope = { apiName: 'VTubeStudioPublicAPI', apiVersion: '1.0' }

interface Waiting {
  readonly timer: NodeJS.Timeout
  resolve(answer: unknown): void
  reject(error: Error): void
}

interface Message {
  readonly requestID: string
  readonly messageType: string
  readonly data: UnknownRecord
}

function parseMessage(text: string): Message | null {
  try {
    const message: unknown = JSON.parse(text)
    if (!isRecord(message)) return null
    const data = isRecord(message.data) ? message.data : {}
    return { requestID: textOf(message.requestID), messageType: textOf(message.messageType), data }
  } catch {
    return null
  }
}

/**
 * VTube Studio listens on IPv4 only, so the address is the number and not a name. Compression is not offered: servers that
 * are common in Unity programs accept it and can be understood only once.
 */
function openSocket(port: number, milliseconds: number): Promise<WebSocket> {
  return new Promise((resolve, reject) => {
    const options = { perMessageDeflate: false, handshakeTimeout: milliseconds }
    const socket = new WebSocket(`ws://127.0.0.1:${port}`, options)
    socket.once('open', () => resolve(socket))
    // A connection that breaks later closes as well.
    socket.on('error', (error: NodeJS.ErrnoException) => {
      const Lost = error.code === 'ECONNREFUSED' ? ApiClosed : ConnectionLost
      reject(new Lost(`Nobody answers on port ${port}`))
    })
  })
}
