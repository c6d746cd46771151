import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { isRecord, type UnknownRecord } from '../shared/records.ts'
import { failure } from '../shared/results.ts'
import { adaptUnifiedResponse, CommandOutput, extractResult } from './backend-output.ts'
import { LastingOutput } from './lasting-output.ts'
import { maskArgument, maskText } from './log-masking.ts'
import { CONFIG, normalizeVirtualDrive, sendToPage, state } from './shared.ts'

export type BackendArguments = Readonly<Record<string, string | number | boolean | null | undefined>>

export interface CallOptions {
  /** Ends the command when it is over. Absent: the call waits as long as the command takes. */
  readonly timeoutMs?: number
  /** The command goes on when the main process ends, and can still write. */
  readonly outlivesLauncher?: boolean
}

/** Code of an error that a call's own time limit made. */
export const BACKEND_TIMEOUT = 'BACKEND_TIMEOUT'

/**
 * Runs one backend command and gives its result, also one that reports a failure. Fails only when the program cannot
 * start, when the time limit is over, or when it ends with an error and without a result.
 */
export function callPython(action: string, args: BackendArguments = {}, options: CallOptions = {}): Promise<unknown> {
  const line = backendCommandLine(action, args)
  logStart(action, args, line)
  return new Promise((resolve, reject) => {
    const output = new CommandOutput(progress => sendToPage('progress', progress))
    const errors: string[] = []
    const addError = (bytes: Buffer) => {
      const text = bytes.toString('utf8')
      errors.push(text)
      const shown = maskText(text.trim())
      if (!shown) return
      console.error(shown)
      sendToPage('backend-log', shown)
    }
    const lasting = options.outlivesLauncher ? new LastingOutput(action) : null
    const child = spawn(line.program, line.items, {
      cwd: CONFIG.pythonWorkDir,
      env: backendEnvironment(),
      windowsHide: true,
      detached: lasting !== null,
      stdio: lasting?.stdio ?? 'pipe',
    })
    child.stdin?.on('error', () => {})
    child.stdin?.end()
    child.stdout?.on('data', (bytes: Buffer) => output.add(bytes))
    child.stderr?.on('data', addError)
    lasting?.follow(bytes => output.add(bytes), addError)

    const limit = limitTime(child, action, options.timeoutMs, reject)
    child.once('error', error => {
      limit.clear()
      lasting?.end()
      reject(new Error(`启动后端失败: ${error.message}`))
    })
    child.once('close', exitCode => {
      limit.clear()
      lasting?.end()
      const errorOutput = errors.join('')
      logEnd(action, exitCode, output.text, errorOutput)
      if (limit.error) return reject(limit.error)
      const result = extractResult(output.text)
      if (result !== undefined) return resolve(adaptUnifiedResponse(result))
      if (exitCode !== 0) return reject(new Error(errorOutput.trim() || `Python进程退出，代码: ${exitCode}`))
      state.logger?.warn(`[${action}] 未找到结果`, maskText(output.text))
      resolve({ success: false, error: '未找到结果' })
    })
  })
}

/** As `callPython`, but a failed call becomes a result too. */
export async function invokePythonSafe(action: string, args: BackendArguments = {}): Promise<unknown> {
  try {
    return await callPython(action, args)
  } catch (error) {
    return failure(error)
  }
}

/** Starts a command that runs on by itself. `pid` is absent when it could not start. */
export function spawnPythonDetached(action: string, args: BackendArguments): { pid?: number; command: string } {
  const line = backendCommandLine(action, args)
  const command = shownCommand(action, args, line)
  console.log('[Python detached]', command)
  const child = spawn(line.program, line.items, {
    cwd: CONFIG.pythonWorkDir,
    env: backendEnvironment(),
    windowsHide: true,
    detached: true,
    stdio: 'ignore',
  })
  child.on('error', error => console.warn('[Python detached] 启动失败:', error.message))
  child.unref()
  return child.pid === undefined ? { command } : { pid: child.pid, command }
}

/** The arguments with the current VTube Studio folder and drive letter. */
export function withVtsArg(args: BackendArguments = {}): BackendArguments {
  return {
    ...args,
    ...(state.currentVtsRoot ? { vts: state.currentVtsRoot } : {}),
    mount: normalizeVirtualDrive(state.launcherSettings.virtualDrive),
  }
}

/** A record or list, also when it comes as JSON text; anything else counts as an empty record. */
export function normalizeObjectPayload(input: unknown): UnknownRecord | unknown[] {
  let value = input
  if (typeof input === 'string') {
    try {
      value = JSON.parse(input)
    } catch {
      return {}
    }
  }
  return isRecord(value) || Array.isArray(value) ? value : {}
}

export function withOptsJson(payload: unknown, baseArgs: BackendArguments = {}): BackendArguments {
  return { ...baseArgs, opts_json: JSON.stringify(normalizeObjectPayload(payload)) }
}

export interface CommandLine {
  readonly program: string
  readonly items: readonly string[]
}

export function backendCommandLine(action: string, args: BackendArguments): CommandLine {
  const named = Object.entries(args).flatMap(([key, value]) => {
    if (value === null || value === undefined) return []
    return value === true ? [`--${key}`] : [`--${key}`, String(value)]
  })
  const isScript = /\.[cm]?[jt]s$/i.test(CONFIG.pythonBackend)
  if (!CONFIG.useExeBackend && isScript) {
    return { program: process.execPath, items: [CONFIG.pythonBackend, action, ...named] }
  }
  return { program: CONFIG.pythonBackend, items: [action, ...named] }
}

export function backendEnvironment(): NodeJS.ProcessEnv {
  const environment: NodeJS.ProcessEnv = { ...process.env, PYTHONIOENCODING: 'utf-8' }
  // A source tree run starts twice as fast when the runtime keeps what it compiled.
  if (!CONFIG.useExeBackend) environment.NODE_COMPILE_CACHE ??= path.join(os.tmpdir(), 'launcher-compile-cache')
  return environment
}

interface RunningLimit {
  readonly error: Error | null
  clear(): void
}

/** Ends the command through its own handle only, and gives the caller its error when it has ended, or 2 s later. */
function limitTime(
  child: ChildProcess,
  action: string,
  milliseconds: number | undefined,
  reject: (error: Error) => void,
): RunningLimit {
  let error: Error | null = null
  let lastWait: NodeJS.Timeout | undefined
  const active = milliseconds !== undefined && milliseconds > 0
  const timer = active ? setTimeout(expire, milliseconds).unref() : undefined

  function expire(): void {
    error = Object.assign(new Error(`后端操作超时: ${action} (${milliseconds}ms)`), { code: BACKEND_TIMEOUT })
    state.logger?.warn(`[${action}] 后端操作超时`, child.pid)
    if (!endOwnChild(child)) {
      reject(error)
      return
    }
    lastWait = setTimeout(() => {
      endOwnChild(child, 'SIGKILL')
      if (error) reject(error)
    }, 2000).unref()
  }

  return {
    get error() {
      return error
    },
    clear() {
      clearTimeout(timer)
      clearTimeout(lastWait)
    },
  }
}

function endOwnChild(child: ChildProcess, signal?: NodeJS.Signals): boolean {
  try {
    return child.kill(signal)
  } catch {
    return false
  }
}

function logStart(action: string, args: BackendArguments, line: CommandLine): void {
  const command = shownCommand(action, args, line)
  if (!existsSync(CONFIG.pythonBackend)) console.warn('[Python] missing program:', CONFIG.pythonBackend)
  state.logger?.info('[Python] 执行:', command)
  state.logger?.info('[Python] 工作目录:', CONFIG.pythonWorkDir)
}

function shownCommand(action: string, args: BackendArguments, line: CommandLine): string {
  const masked = Object.fromEntries(
    Object.entries(args).map(([key, value]) => [key, typeof value === 'string' ? maskArgument(key, value) : value]),
  )
  const shown = backendCommandLine(action, masked)
  return [line.program, ...shown.items].join(' ')
}

function logEnd(action: string, exitCode: number | null, output: string, errors: string): void {
  const text = maskText(output.slice(0, 20_000))
  const errorText = maskText(errors.slice(0, 20_000))
  state.logger?.info(`[${action}] 退出码: ${exitCode}, stdout: ${output.length}, stderr: ${errors.length}`)
  if (text) state.logger?.info(`[${action}] stdout:`, text.slice(0, 1000))
  if (errorText) state.logger?.info(`[${action}] stderr:`, errorText.slice(0, 500))
}
