import { WebSocket } from 'ws'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { ApiClosed, ConnectionLost, VtsRefusal } from './errors.ts'
import type { AnswerOf, DataOf, RequestType } from './requests.ts'

export interface ConnectionListener {
  event(name: string, data: UnknownRecord): void
  /** Called once, also when the launcher itself closes the connection. */
  closed(): void
}

/**
 * A WebSocket to VTube Studio's plugin API. When it closes, all requests without an answer fail, and it can't be opened
 * again.
 */
export class Connection {
  readonly port: number
  readonly #socket: WebSocket
  readonly #listener: ConnectionListener
  readonly #waiting = new Map<string, Waiting>()
  #lastId = 0
  #hasEnded = false

  /** Throws `ConnectionLost` when no program listens on the port. */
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

  /**
   * Sends a request. Answers may come in another order. After a timeout the connection stays open: VTube Studio may
   * just be busy.
   */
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
    // VTube Studio may hang and never confirm the close, which would keep this process alive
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
 * Uses `127.0.0.1`, since VTube Studio listens on IPv4 only, and no compression: the WebSocket server of many Unity
 * programs accepts it, but can't be understood after the first message.
 */
function openSocket(port: number, milliseconds: number): Promise<WebSocket> {
  return new Promise((resolve, reject) => {
    const options = { perMessageDeflate: false, handshakeTimeout: milliseconds }
    const socket = new WebSocket(`ws://127.0.0.1:${port}`, options)
    socket.once('open', () => resolve(socket))
    // Later errors also close the socket, so they need no handling here
    socket.on('error', (error: NodeJS.ErrnoException) => {
      const Lost = error.code === 'ECONNREFUSED' ? ApiClosed : ConnectionLost
      reject(new Lost(`Nobody answers on port ${port}`))
    })
  })
}
