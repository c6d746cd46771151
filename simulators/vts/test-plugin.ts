/*
 * Talks to the simulator over a WebSocket on loopback. `ask` gives each request its own ID and
 * stores a resolver under it, which the message listener calls when the answer arrives. Answers
 * and events alike are also recorded in `received`, where `events` finds them by name.
 * `connectPlugin` waits for the connection, and `signedInPlugin` adds the two steps of signing in.
 */
import { once } from 'node:events'
import { WebSocket } from 'ws'
import type { UnknownRecord } from '../../shared/records.ts'

/** A simple plugin for tests. It doesn't retry or reconnect. */
export class TestPlugin {
  /** All answers and events in the order of their arrival. */
  readonly received: { readonly messageType: string; readonly data: UnknownRecord }[] = []
  readonly socket: WebSocket
  readonly #waiting = new Map<string, (data: UnknownRecord) => void>()
  #count = 0

  constructor(port: number) {
    this.socket = new WebSocket(`ws://127.0.0.1:${port}`, { perMessageDeflate: false })
    // Node throws an `error` event that has no listener, which would end the test process.
    this.socket.on('error', () => {})
    this.socket.addEventListener('message', ({ data }) => {
      const message = JSON.parse(String(data))
      this.received.push({ messageType: message.messageType, data: message.data })
      // Events have no waiting request, so they are only recorded.
      this.#waiting.get(message.requestID)?.(message.data)
    })
  }

  /** Sends a request, and returns the `data` of the answer or error. */
  ask(messageType: string, data: object = {}): Promise<UnknownRecord> {
    this.#count += 1
    const requestID = `request-${this.#count}`
    const message = { apiName: 'VTubeStudioPublicAPI', apiVersion: '1.0', requestID, messageType, data }
    this.socket.send(JSON.stringify(message))
    // Error answers resolve the promise too, so callers have to look at the data. Without an
    // answer it stays pending, even after the connection has closed.
    return new Promise(resolve => this.#waiting.set(requestID, resolve))
  }

  async subscribe(...events: readonly string[]): Promise<void> {
    // Waits for each answer, so every event has been requested and answered when this returns.
    for (const eventName of events) await this.ask('EventSubscriptionRequest', { eventName, subscribe: true })
  }

  events(name: string): UnknownRecord[] {
    return this.received.filter(({ messageType }) => messageType === name).map(({ data }) => data)
  }

  async close(): Promise<void> {
    this.socket.close()
    await once(this.socket, 'close')
  }
}

export async function connectPlugin(port: number): Promise<TestPlugin> {
  const plugin = new TestPlugin(port)
  // Waiting for `close` as well ends the wait if the connection never opens. An `error` event
  // makes `once` reject, and the caller then gets that error.
  await Promise.race([once(plugin.socket, 'open'), once(plugin.socket, 'close')])
  if (plugin.socket.readyState !== WebSocket.OPEN) throw new Error(`Nothing answers on port ${port}.`)
  return plugin
}

export async function signedInPlugin(port: number, pluginName = 'Test plugin'): Promise<TestPlugin> {
  const plugin = await connectPlugin(port)
  const identity = { pluginName, pluginDeveloper: 'The tests' }
  // With the permission `leave open`, this waits until the user has answered. With `refuse` there
  // is no token, and the plugin is returned connected but not signed in.
  const { authenticationToken } = await plugin.ask('AuthenticationTokenRequest', identity)
  await plugin.ask('AuthenticationRequest', { ...identity, authenticationToken })
  return plugin
}
