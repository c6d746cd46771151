import { existsSync, readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs'

/** The process of this user that listens at an abstract address, which begins with a zero byte. */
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
  return holds(pid, socketsOnPort(port))
}

function socketsOnPort(port: number): string[] {
  const ending = `:${port.toString(16).toUpperCase().padStart(4, '0')}`
  const listening = '0A'
  const rows = [...rowsOf('tcp'), ...rowsOf('tcp6')].filter(row => row[1]?.endsWith(ending) && row[3] === listening)
  return rows.map(row => row[9] ?? '')
}

/** The kernel's table of sockets; only their numbers lead to the processes that have them open. */
function rowsOf(table: 'unix' | 'tcp' | 'tcp6'): string[][] {
  const file = `/proc/net/${table}`
  const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : []
  return lines.map(line => line.trim().split(/\s+/))
}

/** To look through the files of all processes takes long, so it begins with the one that was found before. */
function holderOfSocket(address: string, socket: string): number | undefined {
  const known = knownHolders.get(address)
  if (known !== undefined && holds(known, [socket])) return known
  const pids = readdirSync('/proc').filter(name => /^\d+$/.test(name))
  const pid = pids.map(Number).find(each => holds(each, [socket]))
  if (pid !== undefined) knownHolders.set(address, pid)
  return pid
}
const knownHolders = new Map<string, number>()

function holds(pid: number, sockets: readonly string[]): boolean {
  const links = sockets.map(socket => `socket:[${socket}]`)
  const folder = `/proc/${pid}/fd`
  return links.length > 0 && filesIn(folder).some(file => links.includes(targetOf(`${folder}/${file}`)))
}

/** Processes end and close their files meanwhile, and those of others cannot be looked into. */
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
