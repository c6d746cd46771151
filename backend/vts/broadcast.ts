import { createSocket } from 'node:dgram'
import { listensOnPort } from '../../platform/listeners.ts'
import type { ProcessIdentity } from '../../platform/processes.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord } from '../../shared/records.ts'

/**
 * Returns the port that VTube Studio announces by UDP every 2 s. Call it only when the configured port fails: listening
 * can make the Windows firewall ask the user. Any program can send such a message, so a port counts only if the given
 * process listens on it.
 */
export async function broadcastPort(vts: ProcessIdentity): Promise<number | null> {
  const heard = new Set<number>()
  const socket = createSocket({ type: 'udp4', reuseAddr: true })
  socket.on('error', () => {})
  socket.on('message', message => {
    const port = portIn(message.toString())
    if (port !== null) heard.add(port)
  })
  socket.bind(Number(process.env.VTS_BROADCAST_PORT) || 47_779)
  await delay(2500)
  socket.close()
  for (const port of heard) if (await listensOnPort(vts, port)) return port
  return null
}

function portIn(text: string): number | null {
  try {
    const message: unknown = JSON.parse(text)
    const data = isRecord(message) && message.messageType === 'VTubeStudioAPIStateBroadcast' ? message.data : null
    return isRecord(data) && data.active === true && Number.isInteger(data.port) ? Number(data.port) : null
  } catch {
    return null
  }
}
