import { spawn } from 'node:child_process'
import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import path from 'node:path'
import { delay } from '../shared/async/time-limit.ts'
import { realpathIfReadable } from './file-lookup.ts'

/** Identifies a process. The id alone isn't enough, since the system can give it to another process later. */
export interface ProcessIdentity {
  readonly pid: number
  /** Start time in milliseconds since 1970. Always the same for one process. */
  readonly startedAt: number
}

export interface RunningProcess extends ProcessIdentity {
  /**
   * Full path of the program file; outside Windows, also that of a script. Only the file name when the system hides the
   * path.
   */
  readonly program: string
  /**
   * True when the process runs as administrator or for another user, and we don't. It can't see our drives, and we
   * can't close it.
   */
  readonly isOutOfReach: boolean
}

export interface DetachedStart {
  readonly folder: string
  /** True for a program with a window: otherwise Windows would hide the program's first one. */
  readonly hasWindow: boolean
}

/**
 * Finds running programs by their file names. Only matching processes are opened, since programs that protect games and
 * accounts watch who opens them.
 */
export async function findPrograms(isWanted: (fileName: string, pid: number) => boolean): Promise<RunningProcess[]> {
  if (windows) return (await windows()).findPrograms(isWanted)
  return linuxProcessIds().flatMap(pid => {
    const found = describeOnLinux(pid)
    const program = found?.files.find(file => isWanted(path.basename(file), pid))
    return found && program ? [{ pid, startedAt: found.startedAt, program, isOutOfReach: false }] : []
  })
}

/**
 * Finds the processes of exactly this program file. A process that hides its path is included if its file name matches.
 */
export async function findProcesses(programFile: string): Promise<RunningProcess[]> {
  // the system reports the real path, also for a program in a linked folder
  const files = [programFile, await realpathIfReadable(programFile)].map(comparable)
  const names = files.map(file => path.basename(file))
  const running = await findPrograms(name => names.includes(comparable(name)))
  return running.filter(({ program }) => [...files, ...names].includes(comparable(program)))
}

/** Returns the arguments of a process. Empty when it has ended or denies access. */
export async function commandLineOf({ pid }: ProcessIdentity): Promise<readonly string[]> {
  if (windows) return (await windows()).commandLineOf(pid)
  return describeOnLinux(pid)?.commandLine ?? []
}

/** Returns what identifies this process later. Null when it has ended. */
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

/** Ends a process at once, after checking that the id still belongs to it. */
export async function endProcess(identity: ProcessIdentity): Promise<void> {
  if (windows) (await windows()).endProcessNow(identity.pid, identity.startedAt)
  else if (await isRunning(identity)) signal(identity.pid, 'SIGKILL')
}

/** Ends this process at once, even while one of its threads waits for the user's answer to a message box. */
export async function endOwnProcess(exitCode: number): Promise<never> {
  if (windows) (await windows()).endItself(exitCode)
  process.exit(exitCode)
}

/** Waits until the process has ended. False when the time is over before that. */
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

/** Windows ignores the letter case of file names. */
function comparable(file: string): string {
  return windows ? file.toLowerCase() : file
}

function linuxProcessIds(): number[] {
  return readdirSync('/proc')
    .filter(name => /^\d+$/.test(name))
    .map(Number)
}

/** Reads synchronously: the kernel generates these files in memory, and hundreds of processes take 3 ms. */
function describeOnLinux(pid: number) {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8')
    const fields = status.slice(status.lastIndexOf(')') + 2).split(' ')
    if (fields[0] === 'Z') return null
    const commandLine = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0').slice(0, -1)
    // a script's path follows that of its interpreter
    const files = [programOf(pid), ...commandLine.slice(0, 3)]
    return { files, commandLine, startedAt: startTime(Number(fields[19])) }
  } catch {
    return null
  }
}

/**
 * Empty for a process that is ending: it loses its program first and its open files last. It still counts as running.
 */
function programOf(pid: number): string {
  try {
    return readlinkSync(`/proc/${pid}/exe`)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return ''
  }
}

/** Converts the kernel's ticks, which are hundredths of a second since the system's start. */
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
