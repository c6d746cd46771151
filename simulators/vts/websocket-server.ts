import { createHash } from 'node:crypto'
import { createServer, type Server } from 'node:http'
import type { Duplex } from 'node:stream'

const LARGEST_MESSAGE = 64 * 1024 * 1024
/** Longer texts go out in several frames, as clients must expect them. */
const FRAME_LENGTH = 4096

const opcodes = { continuation: 0, text: 1, binary: 2, close: 8, ping: 9, pong: 10 }

export interface ConnectionListener {
  readonly message: (text: string) => void
  readonly closed: () => void
}

/** Serves WebSockets on loopback. The port can be closed and opened again. */
export class WebSocketServer {
  readonly #accept: (connection: Connection) => ConnectionListener
  readonly #connections = new Set<Connection>()
  #http: Server | null = null

  constructor(accept: (connection: Connection) => ConnectionListener) {
    this.#accept = accept
  }

  open(port: number): Promise<void> {
    const http = createServer((_request, response) => response.writeHead(426).end())
    http.on('upgrade', (request, socket: Duplex) => {
      const key = request.headers['sec-websocket-key']
      if (!key || request.headers['sec-websocket-version'] !== '13' || request.url !== '/') {
        socket.end('HTTP/1.1 400 Bad Request\r\nConnection: close\r\n\r\n')
        return
      }
      const connection = new Connection(socket)
      this.#connections.add(connection)
      socket.on('close', () => this.#connections.delete(connection))
      socket.write(
        'HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n' +
          `Sec-WebSocket-Accept: ${acceptKey(key)}\r\n\r\n`,
      )
      connection.listen(this.#accept(connection))
    })
    return new Promise((resolve, reject) => {
      http.once('error', reject)
      http.listen(port, '127.0.0.1', () => {
        this.#http = http
        resolve()
      })
    })
  }

  /** Closes the port and all connections. */
  close(): Promise<void> {
    for (const connection of this.#connections) connection.close(1001)
    return new Promise(resolve => (this.#http ? this.#http.close(() => resolve()) : resolve()))
  }
}

function acceptKey(key: string): string {
  return createHash('sha1').update(`${key}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`).digest('base64')
}

export class Connection {
  readonly #socket: Duplex
  /** Bytes that have come and belong to no whole frame yet; they are joined only when enough are there. */
  #waiting: Buffer[] = []
  #waitingLength = 0
  #needed = 2
  #parts: Buffer[] = []
  #partsLength = 0
  #closing = false

  constructor(socket: Duplex) {
    this.#socket = socket
    if ('setNoDelay' in socket) (socket as Duplex & { setNoDelay(): void }).setNoDelay()
  }

  listen(listener: ConnectionListener): void {
    this.#socket.on('data', (bytes: Buffer) => this.#receive(bytes, listener))
    this.#socket.on('end', () => this.#socket.end())
    this.#socket.on('error', () => this.drop())
    this.#socket.on('close', listener.closed)
  }

  send(text: string): void {
    if (this.#closing) return
    const bytes = Buffer.from(text)
    for (let start = 0; start === 0 || start < bytes.length; start += FRAME_LENGTH) {
      const part = bytes.subarray(start, start + FRAME_LENGTH)
      const last = start + FRAME_LENGTH >= bytes.length
      this.#socket.write(encodeFrame(start === 0 ? opcodes.text : opcodes.continuation, part, last))
    }
  }

  close(code: number): void {
    if (this.#closing) return
    this.#closing = true
    const status = Buffer.alloc(2)
    status.writeUInt16BE(code)
    this.#socket.end(encodeFrame(opcodes.close, status))
    setTimeout(() => this.drop(), 1000).unref()
  }

  /** Ends the connection without a word, as a crash or a cut line would. */
  drop(): void {
    this.#closing = true
    this.#socket.destroy()
  }

  #receive(bytes: Buffer, listener: ConnectionListener): void {
    this.#waiting.push(bytes)
    this.#waitingLength += bytes.length
    while (!this.#closing && this.#waitingLength >= this.#needed) {
      const [first = bytes, ...others] = this.#waiting
      const joined = others.length === 0 ? first : Buffer.concat(this.#waiting)
      const frame = decodeFrame(joined)
      const rest = typeof frame === 'number' ? joined : joined.subarray(frame.size)
      this.#waiting = [rest]
      this.#waitingLength = rest.length
      this.#needed = typeof frame === 'number' ? frame : 2
      if (this.#needed > LARGEST_MESSAGE) this.close(1009)
      else if (typeof frame !== 'number') this.#take(frame, listener)
    }
  }

  #take(frame: Frame, listener: ConnectionListener): void {
    const { opcode, payload } = frame
    if (!frame.valid) this.close(1002)
    else if (opcode === opcodes.close) this.close(payload.length >= 2 ? payload.readUInt16BE() : 1000)
    else if (opcode === opcodes.ping) this.#socket.write(encodeFrame(opcodes.pong, payload))
    else if (opcode < opcodes.close) this.#addPart(frame, listener)
  }

  #addPart({ opcode, payload, last }: Frame, listener: ConnectionListener): void {
    const isOutOfPlace = this.#parts.length > 0 !== (opcode === opcodes.continuation)
    this.#parts.push(payload)
    this.#partsLength += payload.length
    if (isOutOfPlace) this.close(1002)
    else if (this.#partsLength > LARGEST_MESSAGE) this.close(1009)
    else if (last) {
      const text = decodeText(Buffer.concat(this.#parts))
      this.#parts = []
      this.#partsLength = 0
      if (text === null) this.close(1007)
      else listener.message(text)
    }
  }
}

interface Frame {
  readonly opcode: number
  readonly last: boolean
  readonly payload: Buffer
  readonly valid: boolean
  /** Bytes that the frame took, head included. */
  readonly size: number
}

/** The first frame, or the number of bytes that must be there before it is worth looking again. */
function decodeFrame(bytes: Buffer): Frame | number {
  const [first = 0, second = 0] = bytes
  const short = second & 0x7f
  const lengthBytes = short === 127 ? 8 : short === 126 ? 2 : 0
  const masked = (second & 0x80) !== 0
  const head = 2 + lengthBytes + (masked ? 4 : 0)
  if (bytes.length < head) return head
  const length =
    lengthBytes === 8 ? Number(bytes.readBigUInt64BE(2)) : lengthBytes === 2 ? bytes.readUInt16BE(2) : short
  if (bytes.length < head + length) return head + length

  const payload = Buffer.from(bytes.subarray(head, head + length))
  if (masked) {
    const mask = bytes.subarray(head - 4, head)
    for (let at = 0; at < length; at++) payload[at] = (payload[at] ?? 0) ^ (mask[at & 3] ?? 0)
  }
  const opcode = first & 0x0f
  const last = (first & 0x80) !== 0
  const known = Object.values(opcodes).includes(opcode)
  const properControl = opcode < opcodes.close || (last && length <= 125)
  return {
    opcode,
    last,
    payload,
    valid: masked && known && properControl && (first & 0x70) === 0,
    size: head + length,
  }
}

function encodeFrame(opcode: number, payload: Buffer, last = true): Buffer {
  const head = Buffer.alloc(payload.length < 126 ? 2 : 4)
  head[0] = (last ? 0x80 : 0) | opcode
  head[1] = Math.min(payload.length, 126)
  if (payload.length >= 126) head.writeUInt16BE(payload.length, 2)
  return Buffer.concat([head, payload])
}

const strictText = new TextDecoder('utf-8', { fatal: true })

function decodeText(bytes: Buffer): string | null {
  try {
    return strictText.decode(bytes)
  } catch {
    return null
  }
}
