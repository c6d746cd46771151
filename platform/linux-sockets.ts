import { readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs'

/** The process of this user that listens at an abstract address, which begins with a zero byte. */
export function processAt(address: string): number | null {
  const isListening = (flags = '') => (Number.parseInt(flags, 16) & 0x10000) !== 0
  const found = rowsOf('unix').find(row => row[7] === address.replace('\0', '@') && isListening(row[3]))
  if (!found) return null
  const pid = readdirSync('/proc').find(name => /^\d+$/.test(name) && holds(name, found[6]))
  const user = statSync(`/proc/${pid}`, { throwIfNoEntry: false })?.uid
  return user === process.getuid?.() ? Number(pid) : null
}

export function listensOnPort(pid: number, port: number): boolean {
  const ending = `:${port.toString(16).toUpperCase().padStart(4, '0')}`
  const listening = '0A'
  const rows = rowsOf('tcp').filter(row => row[1]?.endsWith(ending) && row[3] === listening)
  return rows.some(row => holds(String(pid), row[9]))
}

/** The kernel's table of sockets; only their numbers lead to the processes that have them open. */
function rowsOf(table: 'unix' | 'tcp'): string[][] {
  const lines = readFileSync(`/proc/net/${table}`, 'utf8').split('\n')
  return lines.map(line => line.trim().split(/\s+/))
}

function holds(pid: string, socket = ''): boolean {
  const folder = `/proc/${pid}/fd`
  return filesIn(folder).some(file => targetOf(`${folder}/${file}`) === `socket:[${socket}]`)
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
