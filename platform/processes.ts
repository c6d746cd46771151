import { spawn } from 'node:child_process'
import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { delay } from '../shared/async/time-limit.ts'

/** A process id alone may have been given to another program meanwhile; the start time tells them apart. */
export interface ProcessIdentity {
  readonly pid: number
  /** Milliseconds since 1970; equal for one process each time it is asked. */
  readonly startedAt: number
}

export interface RunningProcess extends ProcessIdentity {
  /** Full path of the program file. For a script outside Windows: of its interpreter. */
  readonly program: string
  readonly commandLine: readonly string[]
}

export interface DetachedStart {
  readonly folder: string
  /** Windows would hide the first window of a program that is started without one. */
  readonly hasWindow: boolean
}

/** All processes that this user may look at. */
export async function listProcesses(): Promise<RunningProcess[]> {
  const ids = windows ? (await windows()).listProcessIds() : linuxProcessIds()
  const found = await Promise.all(ids.map(describe))
  return found.filter(process => process !== null).filter(({ program }) => program !== '')
}

/** Processes of exactly this program file; outside Windows a script counts by its path in the command line. */
export async function findProcesses(programFile: string): Promise<RunningProcess[]> {
  // the system names the file itself, also for a program in a linked folder
  const files = [programFile, await realpath(programFile).catch(() => programFile)]
  const running = await listProcesses()
  if (windows) {
    const names = files.map(file => file.toLowerCase())
    return running.filter(({ program }) => names.includes(program.toLowerCase()))
  }
  return running.filter(({ program, commandLine }) =>
    [program, ...commandLine.slice(0, 3)].some(name => files.includes(name)),
  )
}

/** What to remember of a process to find exactly it again; null when it has ended. */
export async function identityOf(pid: number): Promise<ProcessIdentity | null> {
  const running = await describe(pid)
  return running && { pid, startedAt: running.startedAt }
}

export async function isRunning(identity: ProcessIdentity): Promise<boolean> {
  return (await identityOf(identity.pid))?.startedAt === identity.startedAt
}

/** Asks a program to end, so that it can save its files. */
export async function askToClose(identity: ProcessIdentity): Promise<void> {
  if (!(await isRunning(identity))) return
  if (windows) (await windows()).closeWindowsOf(identity.pid)
  else signal(identity.pid, 'SIGTERM')
}

/** Ends a process at once, after making sure that it is still the same one. */
export async function endProcess(identity: ProcessIdentity): Promise<void> {
  if (windows) (await windows()).endProcessNow(identity.pid, identity.startedAt)
  else if (await isRunning(identity)) signal(identity.pid, 'SIGKILL')
}

/** Waits until the process has ended; false when the time is up before. */
export async function waitForEnd(identity: ProcessIdentity, milliseconds: number): Promise<boolean> {
  const deadline = Date.now() + milliseconds
  while (await isRunning(identity)) {
    if (Date.now() > deadline) return false
    await delay(50)
  }
  return true
}

/** Starts a program that outlives this process. */
export function startDetached(program: string, items: readonly string[], start: DetachedStart): Promise<number> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, items, {
      cwd: start.folder,
      detached: true,
      stdio: 'ignore',
      windowsHide: !start.hasWindow,
    })
    child.once('error', reject)
    child.once('spawn', () => {
      child.unref()
      resolve(child.pid ?? 0)
    })
  })
}

const windows = process.platform === 'win32' ? () => import('./windows-processes.ts') : null

async function describe(pid: number): Promise<RunningProcess | null> {
  return windows ? (await windows()).describeProcess(pid) : describeOnLinux(pid)
}

function linuxProcessIds(): number[] {
  return readdirSync('/proc')
    .filter(name => /^\d+$/.test(name))
    .map(Number)
}

/** The kernel makes these files from memory: read at once, hundreds of processes take three milliseconds. */
function describeOnLinux(pid: number): RunningProcess | null {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8')
    const fields = status.slice(status.lastIndexOf(')') + 2).split(' ')
    if (fields[0] === 'Z') return null
    const commandLine = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0').slice(0, -1)
    return { pid, program: programOf(pid), commandLine, startedAt: startTime(Number(fields[19])) }
  } catch {
    return null
  }
}

/** A process that ends loses its program first and its open files last. Until then it counts as running. */
function programOf(pid: number): string {
  try {
    return readlinkSync(`/proc/${pid}/exe`)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return ''
  }
}

/** The kernel counts in hundredths of a second since it started. */
function startTime(ticks: number): number {
  bootTime ??= Number(/^btime (\d+)$/m.exec(readFileSync('/proc/stat', 'utf8'))?.[1] ?? 0) * 1000
  return bootTime + ticks * 10
}
let bootTime: number | undefined

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ESRCH') throw error
  }
}
