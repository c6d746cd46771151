/*
 * Runs the server on a free loopback port with broken compression switched on, and lets it echo
 * each text. One client declines compression and must get long texts back unchanged; the other
 * offers it and must lose the second answer.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { createServer } from 'node:net'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { WebSocket as Client } from 'ws'
import { WebSocketServer } from './websocket-server.ts'

const server = new WebSocketServer(connection => ({ message: text => connection.send(text), closed: () => {} }))
let port: number
beforeEach(async () => {
  port = await freePort()
  await server.open(port, true)
})
afterEach(() => server.close())

test('long texts come and go whole', async () => {
  const client = new Client(`ws://127.0.0.1:${port}`, { perMessageDeflate: false })
  await once(client, 'open')
  // The second text has 90,000 bytes, three per character. As 4096 is no multiple of 3, frames end
  // in the middle of characters.
  for (const text of ['', '猫'.repeat(30_000), 'x'.repeat(2_000_000)]) {
    client.send(text)
    const [answer] = await once(client, 'message')
    expect(String(answer) === text).toBe(true)
  }
  client.close()
  await once(client, 'close')
})

test('a client that offers compression understands the first answer only', async () => {
  // Unlike the client above, the built-in WebSocket offers compression.
  const client = new WebSocket(`ws://127.0.0.1:${port}`)
  await once(client, 'open')
  const heard: unknown[] = []
  for (const text of ['one', 'two']) {
    client.send(text)
    const [{ data }] = await once(client, 'message')
    heard.push(data)
  }
  expect(heard).toEqual(['one', ''])
  client.close()
})

async function freePort(): Promise<number> {
  // Port 0 lets the system choose. The probe must be closed before the server can open the same
  // port.
  const probe = createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  const { port: free } = probe.address() as AddressInfo
  probe.close()
  await once(probe, 'close')
  return free
}
