import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { WebSocketServer } from './websocket-server.ts'

const PORT = 20_000 + (process.pid % 12_000)
const server = new WebSocketServer(connection => ({ message: text => connection.send(text), closed: () => {} }))
beforeAll(() => server.open(PORT))
afterAll(() => server.close())

test('long texts come and go whole', async () => {
  const client = new WebSocket(`ws://127.0.0.1:${PORT}`)
  await once(client, 'open')
  for (const text of ['', '猫'.repeat(30_000), 'x'.repeat(2_000_000)]) {
    client.send(text)
    const [{ data }] = await once(client, 'message')
    expect(data === text).toBe(true)
  }
  client.close()
  expect(await once(client, 'close')).toMatchObject([{ code: 1000, wasClean: true }])
})

test('a message may come in parts, cut anywhere, with a ping between them', async () => {
  const { socket, received } = await openRaw()
  const text = Buffer.from('{"name":"猫"}')
  const frames = [
    frame(0x01, text.subarray(0, 10)),
    frame(0x89, Buffer.from('?')),
    frame(0x00, text.subarray(10, 11)),
    frame(0x80, text.subarray(11)),
  ]
  for (const byte of Buffer.concat(frames)) socket.write(Buffer.from([byte]))
  const [pong, answer] = [Buffer.from([0x8a, 1, 0x3f]), Buffer.concat([Buffer.from([0x81, text.length]), text])]
  await vi.waitFor(() => expect(Buffer.concat(received)).toEqual(Buffer.concat([pong, answer])))
  socket.destroy()
})

test.each([
  ['a frame without a mask', Buffer.from([0x81, 1, 0x3f]), 1002],
  ['a continuation of nothing', frame(0x80, Buffer.from('?')), 1002],
  ['a second beginning', Buffer.concat([frame(0x01, Buffer.from('?')), frame(0x81, Buffer.from('?'))]), 1002],
  ['a reserved bit', frame(0xc1, Buffer.from('?')), 1002],
  ['text that is not UTF-8', frame(0x81, Buffer.from([0xc3, 0x28])), 1007],
])('%s ends the connection', async (_name, bytes, code) => {
  const { socket, received } = await openRaw()
  socket.write(bytes)
  await once(socket, 'close')
  expect(Buffer.concat(received)).toEqual(Buffer.from([0x88, 2, code >> 8, code & 0xff]))
})

/** A connection past its handshake, with every byte that comes afterwards. */
async function openRaw(): Promise<{ readonly socket: Socket; readonly received: Buffer[] }> {
  const socket = connect(PORT, '127.0.0.1')
  const key = 'dGhlIHNhbXBsZSBub25jZQ=='
  socket.write(
    'GET / HTTP/1.1\r\nHost: 127.0.0.1\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n' +
      `Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: ${key}\r\n\r\n`,
  )
  const [greeting] = await once(socket, 'data')
  expect(String(greeting)).toContain('s3pPLMBiTxaQ9kYGzzhZRbK+xOo=')
  const received: Buffer[] = []
  socket.on('data', (bytes: Buffer) => received.push(bytes))
  return { socket, received }
}

function frame(first: number, payload: Buffer): Buffer {
  const mask = Buffer.from([1, 2, 3, 4])
  const masked = payload.map((byte, index) => byte ^ (mask[index & 3] ?? 0))
  return Buffer.concat([Buffer.from([first, 0x80 | payload.length]), mask, masked])
}
