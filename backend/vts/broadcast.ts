import { createSocket } from 'node:dgram'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord } from '../../shared/records.ts'

/**
 * VTube Studio tells its port every 2 s. Listening can make the Windows firewall ask the user, so only do it when the
 * configured port fails. With several at work nothing tells them apart, and the answer is null.
 */
export async function broadcastPort(): Promise<number | null> {
  const heard = new Map<string, number>()
  const socket = createSocket({ type: 'udp4', reuseAddr: true })
  socket.on('error', () => {})
  socket.on('message', message => {
    const state = parseState(message.toString())
    if (state) heard.set(state.instanceID, state.port)
  })
  socket.bind(Number(process.env.VTS_BROADCAST_PORT) || 47_779)
  await delay(2500)
  socket.close()
  const ports = [...heard.values()]
  return ports.length === 1 ? (ports[0] ?? null) : null
}

function parseState(text: string): { instanceID: string; port: number } | null {
  try {
    const message: unknown = JSON.parse(text)
    const data = isRecord(message) && message.messageType === 'VTubeStudioAPIStateBroadcast' ? message.data : null
    if (!isRecord(data) || data.active !== true || !Number.isInteger(data.port)) return null
    return { instanceID: String(data.instanceID), port: Number(data.port) }
  } catch {
    return null
  }
}
