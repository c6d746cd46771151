import { spawn } from 'node:child_process'
import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { delay } from '../shared/async/time-limit.ts'

/** A process id alone may have been given to another program meanwhile; the start time tells them apart. */
export interface ProcessIdentity {
  readonly pid: number
  /** Milliseconds since 1970; equal for one process each time it is asked. */
  readonly startedAt: number
}

export interface RunningProcess extends ProcessIdentity {
  /** Full path of the program file, outside Windows also of a script; a bare name where the system hides the rest. */
  readonly program: string
  /**
   * It runs as administrator, or for somebody else, and we do not: it sees none of our drives, and we cannot close it.
   */
  readonly isOutOfReach: boolean
}

export interface DetachedStart {
  readonly folder: string
  /** Windows would hide the first window of a program that is started without one. */
  readonly hasWindow: boolean
}

/**
 * Running programs by their file names. Of all others only the name is looked at: programs that guard games and accounts
 * watch who opens them.
 */
export async function findPrograms(isWanted: (fileName: string, pid: number) => boolean): Promise<RunningProcess[]> {
  if (windows) return (await windows()).findPrograms(isWanted)
  return linuxProcessIds().flatMap(pid => {
    const found = describeOnLinux(pid)
    const program = found?.files.find(file => isWanted(path.basename(file), pid))
    return found && program ? [{ pid, startedAt: found.startedAt, program, isOutOfReach: false }] : []
  })
}

/** Processes of exactly this program file. One that hides where it lies may be one. */
export async function findProcesses(programFile: string): Promise<RunningProcess[]> {
  // the system names the file itself, also for a program in a linked folder
  const files = [programFile, await realpath(programFile).catch(() => programFile)].map(comparable)
  const names = files.map(file => path.basename(file))
  const running = await findPrograms(name => names.includes(comparable(name)))
  return running.filter(({ program }) => [...files, ...names].includes(comparable(program)))
}

/** Empty when the process has ended, or does not let us look. */
export async function commandLineOf({ pid }: ProcessIdentity): Promise<readonly string[]> {
  if (windows) return (await windows()).commandLineOf(pid)
  return describeOnLinux(pid)?.commandLine ?? []
}

/** What to remember of a process to find exactly it again; null when it has ended. */
export async function identityOf(pid: number): Promise<ProcessIdentity | null> {
  const startedAt = windows ? (await windows()).startTimeOf(pid) : describeOnLinux(pid)?.startedAt
  return startedAt ? { pid, startedAt } : null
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

/** Ends this process, at once also while a thread of its own waits for the user's answer to a box. */
export async function endOwnProcess(exitCode: number): Promise<never> {
  if (windows) (await windows()).endItself(exitCode)
  process.exit(exitCode)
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

/** Windows takes letter case for nothing. */
function comparable(file: string): string {
  return windows ? file.toLowerCase() : file
}

function linuxProcessIds(): number[] {
  return readdirSync('/proc')
    .filter(name => /^\d+$/.test(name))
    .map(Number)
}

/** The kernel makes these files from memory: read at once, hundreds of processes take three milliseconds. */
function describeOnLinux(pid: number) {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8')
    const fields = status.slice(status.lastIndexOf(')') + 2).split(' ')
    if (fields[0] === 'Z') return null
    const commandLine = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0').slice(0, -1)
    // a script stands behind its interpreter
    const files = [programOf(pid), ...commandLine.slice(0, 3)]
    return { files, commandLine, startedAt: startTime(Number(fields[19])) }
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
