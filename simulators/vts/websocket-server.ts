import type { IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'
import { deflateRawSync } from 'node:zlib'
import { WebSocketServer as Server, type WebSocket } from 'ws'

/** Maximum bytes per frame. Longer messages are split. */
const FRAME_LENGTH = 4096

export interface ConnectionListener {
  readonly message: (text: string) => void
  readonly closed: () => void
}

/** WebSocket server on loopback, whose port can be closed and opened again. */
export class WebSocketServer {
  readonly #accept: (connection: Connection) => ConnectionListener
  #server: Server | null = null

  constructor(accept: (connection: Connection) => ConnectionListener) {
    this.#accept = accept
  }

  /**
   * Opens the port. With `breaksCompression` clients that offer compression can read only the first message: like a
   * common library for Unity, the server ends the compressed stream with each message.
   */
  open(port: number, breaksCompression: boolean): Promise<void> {
    const server = new Server({ host: '127.0.0.1', port, path: '/', perMessageDeflate: breaksCompression })
    server.on('connection', (socket, request) => this.#listen(socket, request))
    return new Promise((resolve, reject) => {
      server.once('error', reject)
      server.once('listening', () => {
        this.#server = server
        resolve()
      })
    })
  }

  /** Closes the port and all connections. */
  close(): Promise<void> {
    const server = this.#server
    if (!server) return Promise.resolve()
    for (const socket of server.clients) {
      socket.close(1001)
      setTimeout(() => socket.terminate(), 1000).unref()
    }
    return new Promise(resolve => server.close(() => resolve()))
  }

  #listen(socket: WebSocket, request: IncomingMessage): void {
    const listener = this.#accept(new Connection(socket, request.socket))
    socket.on('message', text => listener.message(String(text)))
    socket.on('close', listener.closed)
    socket.on('error', () => {})
  }
}

export class Connection {
  readonly #socket: WebSocket
  readonly #stream: Socket

  constructor(socket: WebSocket, stream: Socket) {
    this.#socket = socket
    this.#stream = stream
  }

  send(text: string): void {
    if (this.#socket.readyState !== this.#socket.OPEN) return
    const bytes = Buffer.from(text)
    if (this.#socket.extensions !== '') {
      this.#stream.write(endedFrame(bytes))
      return
    }
    for (let start = 0; start === 0 || start < bytes.length; start += FRAME_LENGTH) {
      const fin = start + FRAME_LENGTH >= bytes.length
      this.#socket.send(bytes.subarray(start, start + FRAME_LENGTH), { binary: false, fin })
    }
  }

  /** Drops the connection without closing it, as in a crash. */
  drop(): void {
    this.#socket.terminate()
  }
}

/** Returns a frame with a compressed text that ends its stream, which the library never sends. */
function endedFrame(bytes: Buffer): Buffer {
  const payload = deflateRawSync(bytes)
  const head = Buffer.from([0xc1, 127, 0, 0, 0, 0, 0, 0, 0, 0])
  head.writeUInt32BE(payload.length, 6)
  return Buffer.concat([head, payload])
}
