import { readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs'
import { existsIfReadable } from './file-lookup.ts'

/** Returns the process of this user that listens at an abstract address. Such an address begins with a zero byte. */
export function processAt(address: string): number | null {
  const isListening = (flags = '') => (Number.parseInt(flags, 16) & 0x10000) !== 0
  const found = rowsOf('unix').find(row => row[7] === address.replace('\0', '@') && isListening(row[3]))
  const pid = found && holderOfSocket(address, found[6] ?? '')
  const user = statSync(`/proc/${pid}`, { throwIfNoEntry: false })?.uid
  return pid !== undefined && user === process.getuid?.() ? pid : null
}

export function isPortTaken(port: number): boolean {
  return socketsOnPort(port).length > 0
}

export function listensOnPort(pid: number, port: number): boolean {
  return hasSocket(pid, socketsOnPort(port))
}

function socketsOnPort(port: number): string[] {
  const portSuffix = `:${port.toString(16).toUpperCase().padStart(4, '0')}`
  const listening = '0A'
  const rows = [...rowsOf('tcp'), ...rowsOf('tcp6')].filter(row => row[1]?.endsWith(portSuffix) && row[3] === listening)
  return rows.map(row => row[9] ?? '')
}

/**
 * Reads the kernel's table of sockets. It has only the numbers of the sockets, by which their processes can be found.
 */
function rowsOf(table: 'unix' | 'tcp' | 'tcp6'): string[][] {
  const file = `/proc/net/${table}`
  const lines = existsIfReadable(file) ? readFileSync(file, 'utf8').split('\n') : []
  return lines.map(line => line.trim().split(/\s+/))
}

/**
 * Finds the process that has a socket open. Searching the files of all processes takes long, so the last known process
 * is checked first.
 */
function holderOfSocket(address: string, socket: string): number | undefined {
  const known = knownHolders.get(address)
  if (known !== undefined && hasSocket(known, [socket])) return known
  const pids = readdirSync('/proc').filter(name => /^\d+$/.test(name))
  const pid = pids.map(Number).find(each => hasSocket(each, [socket]))
  if (pid !== undefined) knownHolders.set(address, pid)
  return pid
}
const knownHolders = new Map<string, number>()

function hasSocket(pid: number, sockets: readonly string[]): boolean {
  const links = sockets.map(socket => `socket:[${socket}]`)
  const folder = `/proc/${pid}/fd`
  return links.length > 0 && filesIn(folder).some(file => links.includes(targetOf(`${folder}/${file}`)))
}

/** Returns nothing when the process has ended, or belongs to another user. */
function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

function targetOf(link: string): string {
  try {
    return readlinkSync(link)
  } catch {
    return ''
  }
}
