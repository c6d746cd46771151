/*
 * Announces the plugin API by local UDP messages that keep one instance ID for as long as the
 * broadcast runs.
 */
import { createSocket } from 'node:dgram'
import { newID } from './model-file.ts'
import type { PluginApi } from './plugin-api.ts'

/** Broadcasts the API's port every 2 seconds, even while the API is closed. */
export function startBroadcast(broadcastPort: number, api: PluginApi): void {
  // Unreferenced like the timer below, so that neither of them keeps the process alive.
  const socket = createSocket('udp4').unref()
  const instanceID = newID()
  const name = 'VTubeStudioAPIStateBroadcast'
  const send = () => {
    const data = { active: api.port !== 0, port: api.configuredPort, instanceID, windowTitle: 'VTube Studio' }
    const message = { apiName: 'VTubeStudioPublicAPI', apiVersion: '1.0', timestamp: Date.now() }
    socket.send(JSON.stringify({ ...message, messageType: name, requestID: name, data }), broadcastPort, '127.0.0.1')
  }
  send()
  setInterval(send, 2000).unref()
}
