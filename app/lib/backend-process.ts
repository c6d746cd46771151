import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { once } from 'node:events'
import os from 'node:os'
import path from 'node:path'
import type { Switch } from '../../backend/command-line.ts'
import type { CommandName } from '../../backend/commands/index.ts'
import { withTimeLimit } from '../../shared/async/time-limit.ts'
import { argumentsFromInput, type shortCommands } from '../../shared/backend-calls.ts'
import { errorText } from '../../shared/results.ts'
import { withRecordFile } from './backend-record-file.ts'
import { DetachedOutput } from './detached-output.ts'
import { CONFIG, log } from './shared.ts'

/** Arguments without a value are left out. Only `opts_json` may be an object. */
export type BackendArguments = Readonly<Record<string, string | number | boolean | object | null | undefined>>

export type Switches = Readonly<Partial<Record<Switch, boolean>>>

/** Returns the switches that are on. A misspelt switch does not compile. */
export function switches(values: Switches): BackendArguments {
  return Object.fromEntries(Object.entries(values).flatMap(([name, isOn]) => (isOn ? [[name, true]] : [])))
}

export interface CommandLine {
  readonly program: string
  readonly items: readonly string[]
}

export interface BackendCall {
  readonly action: CommandName
  readonly args: BackendArguments
}

export interface BackendRun {
  readonly onOutput: (bytes: Buffer) => void
  readonly onErrorOutput: (bytes: Buffer) => void
  /** The process continues when the launcher ends, and can still write its output. */
  readonly outlivesLauncher: boolean
  /** Ends the process. If it outlives the launcher, only the waiting ends. */
  readonly signal: AbortSignal
}

/**
 * Runs a backend process to its end and returns its exit code. Rejects when it can't start, or with the signal's
 * reason.
 */
export function runBackendProcess({ action, args }: BackendCall, run: BackendRun): Promise<number | null> {
  if (!CONFIG.isOwnBackend) {
    return withRecordFile({ action, args }, readable => runProcess(backendCommandLine(action, readable), '', run))
  }
  // Send the arguments on the standard input: they can contain passwords, and every program can read a command line
  return runProcess(backendCommandLine(action, { [argumentsFromInput]: true }), JSON.stringify(args), run)
}

async function runProcess(line: CommandLine, input: string, run: BackendRun): Promise<number | null> {
  const detachedOutput = run.outlivesLauncher ? new DetachedOutput(run.onOutput, run.onErrorOutput) : null
  try {
    const child = spawnBackend(line, { detached: detachedOutput !== null, stdio: detachedOutput?.stdio ?? 'pipe' })
    child.stdin?.on('error', () => {})
    child.stdin?.end(input)
    child.stdout?.on('data', run.onOutput)
    child.stderr?.on('data', run.onErrorOutput)
    if (!detachedOutput) endWithLauncher(child)
    return await unlessAborted(child, exitCodeOf(child), run)
  } finally {
    detachedOutput?.end()
  }
}

/** Starts a backend process that runs on when the launcher ends. Returns its id, or undefined when it can't start. */
export function startDetachedBackend(line: CommandLine): number | undefined {
  try {
    const child = spawnBackend(line, { detached: true, stdio: 'ignore' })
    child.on('error', reportDetached)
    child.unref()
    return child.pid
  } catch (error) {
    reportDetached(error)
    return undefined
  }
}

function reportDetached(error: unknown): void {
  log().warn('[Python detached] 启动失败:', errorText(error))
}

export function spawnBackend({ program, items }: CommandLine, options: SpawnOptions = {}): ChildProcess {
  return spawn(program, items, {
    ...options,
    cwd: CONFIG.pythonWorkDir,
    env: backendEnvironment(),
    windowsHide: true,
  })
}

export function backendCommandLine(action: CommandName | typeof shortCommands, args: BackendArguments): CommandLine {
  const items = [action, ...argumentItems(args)]
  const isScript = /\.[cm]?[jt]s$/i.test(CONFIG.pythonBackend)
  if (!CONFIG.useExeBackend && isScript) return { program: process.execPath, items: [CONFIG.pythonBackend, ...items] }
  return { program: CONFIG.pythonBackend, items }
}

function argumentItems(args: BackendArguments): readonly string[] {
  return Object.entries(args).flatMap(([key, value]) => {
    if (value === null || value === undefined) return []
    if (value === true) return [`--${key}`]
    return [`--${key}`, typeof value === 'object' ? JSON.stringify(value) : String(value)]
  })
}

function backendEnvironment(): NodeJS.ProcessEnv {
  const launcher = { LAUNCHER_PROCESS: String(process.pid) }
  const environment: NodeJS.ProcessEnv = { ...process.env, ...launcher, PYTHONIOENCODING: 'utf-8' }
  // Node's compile cache halves the start time of a backend that runs from the source tree.
  if (!CONFIG.useExeBackend) environment.NODE_COMPILE_CACHE ??= path.join(os.tmpdir(), 'launcher-compile-cache')
  return environment
}

/** Waits for `outcome`. If the signal aborts first, the process is ended, unless it outlives the launcher. */
export async function unlessAborted<Outcome>(
  child: ChildProcess,
  outcome: Promise<Outcome>,
  { signal, outlivesLauncher }: BackendRun,
): Promise<Outcome> {
  const aborted = Promise.withResolvers<never>()
  const abort = () => aborted.reject(signal.reason)
  signal.addEventListener('abort', abort)
  try {
    return await Promise.race([outcome, aborted.promise])
  } catch (error) {
    if (signal.aborted) {
      log().warn(errorText(signal.reason), child.pid)
      if (!outlivesLauncher) await endChild(child)
    }
    throw error
  } finally {
    signal.removeEventListener('abort', abort)
  }
}

/** Ends a child process, and kills it if it is still there after 2 s. */
export async function endChild(child: ChildProcess): Promise<void> {
  const error = () => new Error('It has not ended in time')
  const end = () => child.kill('SIGKILL')
  const ended = new Promise(resolve => child.once('close', resolve))
  if (child.kill()) await withTimeLimit(ended, { milliseconds: 2000, error, end }).catch(() => {})
}

export function exitCodeOf(child: ChildProcess): Promise<number | null> {
  return new Promise((resolve, reject) => {
    child.on('error', error => {
      // A process that has started also reports an error when a signal can't be delivered. That is no failed start.
      if (child.pid === undefined) reject(error)
    })
    child.once('close', resolve)
  })
}

/** Backend processes that must end with the launcher. */
const attached = new Set<ChildProcess>()

export function endWithLauncher(child: ChildProcess): void {
  child.once('spawn', () => attached.add(child))
  child.once('exit', () => attached.delete(child))
}

/**
 * Kills the backend processes that are left. Windows does that itself when the launcher ends; on other systems a
 * hanging one would stay.
 */
export async function endAttachedBackends(): Promise<void> {
  const ended = [...attached].map(child => {
    child.kill('SIGKILL')
    return once(child, 'exit')
  })
  const error = () => new Error('A backend process cannot be ended')
  await withTimeLimit(Promise.all(ended), { milliseconds: 1000, error }).catch(reason => log().warn(errorText(reason)))
}
