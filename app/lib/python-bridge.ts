import { existsSync } from 'node:fs'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { errorText, failure } from '../../shared/results.ts'
import type { ProgressMessage } from '../bridge/events.ts'
import { FloodGate } from './backend-flood.ts'
import { adaptUnifiedResponse, CommandOutput, ErrorOutput, extractResult } from './backend-output.ts'
import { type BackendArguments, type BackendRun, backendCommandLine, startDetachedBackend } from './backend-process.ts'
import { runBackendCommand } from './backend-short-commands.ts'
import { toTheEnd } from './last-works.ts'
import { withExclusiveCommand } from './live-bridge/exclusive-commands.ts'
import { maskArgument, maskOutput } from './log-masking.ts'
import { CONFIG, log, normalizeVirtualDrive, sendToPage, state } from './shared.ts'

export type { BackendArguments }

export interface CallOptions {
  /** Ends the command when it is over. Absent: the call waits as long as the command takes. */
  readonly timeoutMs?: number
  /** The command goes on when the main process ends, and can still write. */
  readonly outlivesLauncher?: boolean
}

/** Code of an error that a call's own time limit made. */
export const BACKEND_TIMEOUT = 'BACKEND_TIMEOUT'

/**
 * The user has seen these begin with files of his own, so they are done also when he closes the window meanwhile. What is
 * downloaded ends with it: his next click begins it again.
 */
const worksOnOwnFiles: ReadonlySet<string> = new Set([
  'cp-copy-item-asset',
  'cp-export-share',
  'cp-import-assets',
  'cp-import-share',
  'cp-install-bundle-assets',
  'official-package-export',
  'official-package-import',
])

/**
 * Runs one backend command and gives its result, also one that reports a failure. Fails only when the program cannot
 * start, when the time limit is over, or when it ends with an error and without a result.
 */
export function callPython(action: string, args: BackendArguments = {}, options: CallOptions = {}): Promise<unknown> {
  const call = withExclusiveCommand(action, ending => run(action, args, options, ending))
  return worksOnOwnFiles.has(action) ? toTheEnd(call) : call
}

async function run(
  action: string,
  args: BackendArguments,
  { timeoutMs, outlivesLauncher = false }: CallOptions,
  ending: AbortSignal,
): Promise<unknown> {
  logStart(action, args)
  const progress = new FloodGate<ProgressMessage>(message => sendToPage('progress', message))
  const output = new CommandOutput(message => progress.add(message))
  const errors = new ErrorOutput()
  const signal = AbortSignal.any([ending, limitOf(action, timeoutMs)])
  const run: BackendRun = {
    onOutput: bytes => output.add(bytes),
    onErrorOutput: bytes => errors.add(bytes),
    outlivesLauncher,
    signal,
  }
  const exitCode = await runBackendCommand({ action, args }, run).catch(error => {
    if (signal.aborted) throw error
    log().error(`[${action}] 启动后端失败:`, errorText(error))
    throw new Error(`启动后端失败: ${errorText(error)}`)
  })
  output.end()
  progress.open()
  const reason = errors.end()
  logEnd(action, exitCode, output.text, reason)
  return resultOf(action, exitCode, output.text, reason)
}

/** As `callPython`, but a failed call becomes a result too. */
export async function invokePythonSafe(
  action: string,
  args: BackendArguments = {},
  options: CallOptions = {},
): Promise<unknown> {
  try {
    return await callPython(action, args, options)
  } catch (error) {
    return failure(error)
  }
}

/** Starts a command that runs on by itself. `pid` is absent when it could not start. */
export function spawnPythonDetached(action: string, args: BackendArguments): { pid?: number; command: string } {
  const command = shownCommand(action, args)
  console.log('[Python detached]', command)
  const pid = startDetachedBackend(backendCommandLine(action, args))
  return pid === undefined ? { command } : { pid, command }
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

function limitOf(action: string, milliseconds = 0): AbortSignal {
  const limit = new AbortController()
  const error = Object.assign(new Error(`后端操作超时: ${action} (${milliseconds}ms)`), { code: BACKEND_TIMEOUT })
  if (milliseconds > 0) setTimeout(() => limit.abort(error), milliseconds).unref()
  return limit.signal
}

function resultOf(action: string, exitCode: number | null, output: string, reason: string): unknown {
  const result = resultIn(output)
  if (result !== undefined) return adaptUnifiedResponse(result)
  if (exitCode !== 0) {
    log().error(`[${action}] stderr:`, reason)
    throw new Error(reason || `Python进程退出，代码: ${exitCode}`)
  }
  log().warn(`[${action}] 未找到结果`, maskOutput(action, output))
  return { success: false, error: '未找到结果' }
}

function resultIn(output: string): unknown {
  try {
    return extractResult(output)
  } catch (error) {
    console.error('[callPython] JSON解析失败:', errorText(error))
    return undefined
  }
}

function logStart(action: string, args: BackendArguments): void {
  const { pythonBackend, pythonWorkDir } = CONFIG
  log().info('[Python] 执行:', shownCommand(action, args))
  log().info('[Python] 工作目录:', pythonWorkDir)
  console.log('[Python] 程序存在:', existsSync(pythonBackend), '工作目录存在:', existsSync(pythonWorkDir))
  for (const [key, value] of Object.entries(masked(args))) {
    if (typeof value !== 'boolean') console.log(`[Python] ${key} (${typeof args[key]}):`, value)
  }
}

function shownCommand(action: string, args: BackendArguments): string {
  const { program, items } = backendCommandLine(action, masked(args))
  return [program, ...items].join(' ')
}

function masked(args: BackendArguments): BackendArguments {
  const given = Object.entries(args).filter(([, value]) => value !== null && value !== undefined)
  return Object.fromEntries(
    given.map(([key, value]) => [key, typeof value === 'boolean' ? value : maskArgument(key, value)]),
  )
}

/** `errors` is masked already. */
function logEnd(action: string, exitCode: number | null, output: string, errors: string): void {
  log().info(`[${action}] 退出码: ${exitCode}, stdout: ${output.length}, stderr: ${errors.length}`)
  const excerpt = maskOutput(action, output.slice(0, 20_000)).trim().slice(0, 1000)
  if (excerpt) log().info(`[${action}] stdout:`, excerpt)
  if (errors) log().info(`[${action}] stderr:`, errors.slice(0, 500))
}
