import type { CommandName } from '../../backend/commands/index.ts'
import { existsIfReadable } from '../../platform/file-lookup.ts'
import { needsOf } from '../../shared/backend-commands.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { type AnyAnswer, errorText, failure } from '../../shared/results.ts'
import type { ProgressMessage } from '../bridge/events.ts'
import { CommandOutput, ErrorOutput, extractResult, type ReasonIn, unwrapped } from './backend-output.ts'
import {
  type BackendArguments,
  type BackendCall,
  type BackendRun,
  backendCommandLine,
  startDetachedBackend,
} from './backend-process.ts'
import { runBackendCommand } from './backend-short-commands.ts'
import { withExclusiveCommand } from './live-bridge/exclusive-commands.ts'
import { maskArgument, maskOutput } from './log-masking.ts'
import { OutputThrottle } from './output-throttle.ts'
import { finishBeforeQuit } from './quit-tasks.ts'
import { CONFIG, log, normalizeVirtualDrive, sendToPage, state } from './shared.ts'

export type { BackendArguments }

export interface CallOptions {
  /** Aborts the command after this time. Without it, the call waits as long as the command takes. */
  readonly timeoutMs?: number
  readonly reasonIn?: ReasonIn
}

/** Code of the error when a backend command exceeds its `timeoutMs`. */
export const BACKEND_TIMEOUT = 'BACKEND_TIMEOUT'

/**
 * Runs one backend command and returns its result, which may report a failure. Rejects only when the program can't
 * start, when the time limit is exceeded, or when it ends with an error and without a result.
 */
export function callPython(
  action: CommandName,
  args: BackendArguments = {},
  { timeoutMs, reasonIn }: CallOptions = {},
): Promise<AnyAnswer> {
  const limit = timeoutSignal(action, timeoutMs)
  const call = withExclusiveCommand(action, abortSignal =>
    run({ action, args }, AbortSignal.any([abortSignal, limit]), reasonIn),
  )
  return needsOf(action).onQuit === 'is awaited' ? finishBeforeQuit(call) : call
}

async function run({ action, args }: BackendCall, signal: AbortSignal, reasonIn?: ReasonIn): Promise<AnyAnswer> {
  logStart(action, args)
  const progress = new OutputThrottle<ProgressMessage>(message => sendToPage('progress', message))
  const output = new CommandOutput(message => progress.add(message))
  const errors = new ErrorOutput()
  const run: BackendRun = {
    onOutput: bytes => output.add(bytes),
    onErrorOutput: bytes => errors.add(bytes),
    outlivesLauncher: needsOf(action).onQuit === 'goes on',
    signal,
  }
  const exitCode = await runBackendCommand({ action, args }, run).catch(error => {
    if (signal.aborted) throw error
    log().error(`[${action}] 启动后端失败:`, errorText(error))
    throw new Error(`启动后端失败: ${errorText(error)}`)
  })
  output.end()
  progress.flush()
  const reason = errors.end()
  logEnd(action, exitCode, output.text, reason)
  const result = resultAfterExit(action, exitCode, output.text, reason)
  return unwrapped(result, reasonIn) as AnyAnswer
}

/** Like `callPython`, but returns a failed answer instead of rejecting. */
export async function invokePythonSafe(
  action: CommandName,
  args: BackendArguments = {},
  options: CallOptions = {},
): Promise<AnyAnswer> {
  try {
    return await callPython(action, args, options)
  } catch (error) {
    return failure(error)
  }
}

/** Starts a backend command that keeps running without the launcher. `pid` is missing when it could not start. */
export function spawnPythonDetached(action: CommandName, args: BackendArguments): { pid?: number; command: string } {
  const command = textOfCall(action, masked(action, args))
  log().info('[Python detached]', command)
  const pid = startDetachedBackend(backendCommandLine(action, args))
  return pid === undefined ? { command } : { pid, command }
}

/** Adds the current VTube Studio folder and drive letter to the arguments. */
export function withVtsArg(args: BackendArguments = {}): BackendArguments {
  return {
    ...args,
    ...(state.currentVtsRoot ? { vts: state.currentVtsRoot } : {}),
    mount: normalizeVirtualDrive(state.launcherSettings.virtualDrive),
  }
}

/** Returns a record or list, also from JSON text. Anything else becomes an empty record. */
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
  return { ...baseArgs, opts_json: normalizeObjectPayload(payload) }
}

function timeoutSignal(action: string, milliseconds = 0): AbortSignal {
  const limit = new AbortController()
  const error = Object.assign(new Error(`后端操作超时: ${action} (${milliseconds}ms)`), { code: BACKEND_TIMEOUT })
  if (milliseconds > 0) setTimeout(() => limit.abort(error), milliseconds).unref()
  return limit.signal
}

function resultAfterExit(action: string, exitCode: number | null, output: string, reason: string): unknown {
  const result = resultIn(action, output)
  if (result !== undefined) return result
  if (exitCode !== 0) {
    log().error(`[${action}] stderr:`, reason)
    throw new Error(reason || `Python进程退出，代码: ${exitCode}`)
  }
  log().warn(`[${action}] 未找到结果`, maskOutput(action, output))
  return { success: false, error: '未找到结果' }
}

function resultIn(action: string, output: string): unknown {
  try {
    return extractResult(output)
  } catch (error) {
    // The error quotes the output
    log().error('[callPython] JSON解析失败:', maskOutput(action, errorText(error)))
    return undefined
  }
}

function logStart(action: CommandName, args: BackendArguments): void {
  const { pythonBackend, pythonWorkDir } = CONFIG
  const shown = masked(action, args)
  log().info('[Python] 执行:', textOfCall(action, shown))
  log().info('[Python] 工作目录:', pythonWorkDir)
  // biome-ignore lint/style/noRestrictedGlobals: the log has the whole command line already
  const { log: print } = console
  print('[Python] 程序存在:', existsIfReadable(pythonBackend), '工作目录存在:', existsIfReadable(pythonWorkDir))
  for (const [key, value] of Object.entries(shown)) {
    if (typeof value !== 'boolean') print(`[Python] ${key} (${typeof args[key]}):`, value)
  }
}

function textOfCall(action: CommandName, args: BackendArguments): string {
  const { program, items } = backendCommandLine(action, args)
  return [program, ...items].join(' ')
}

function masked(action: CommandName, args: BackendArguments): BackendArguments {
  const given = Object.entries(args).filter(([, value]) => value !== null && value !== undefined)
  return Object.fromEntries(
    given.map(([key, value]) => [key, typeof value === 'boolean' ? value : maskArgument(action, key, value)]),
  )
}

/** `errors` must already be free of secrets: it goes into the log. */
function logEnd(action: string, exitCode: number | null, output: string, errors: string): void {
  log().info(`[${action}] 退出码: ${exitCode}, stdout: ${output.length}, stderr: ${errors.length}`)
  const excerpt = maskOutput(action, output.slice(0, 20_000)).trim().slice(0, 1000)
  if (excerpt) log().info(`[${action}] stdout:`, excerpt)
  if (errors) log().info(`[${action}] stderr:`, errors.slice(0, 500))
}
