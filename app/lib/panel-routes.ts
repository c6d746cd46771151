import { randomBytes } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { Failure, PanelAnswer } from '../../backend/vts/action.ts'
import { SingleFlightByKey } from '../../shared/async/single-flight.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { liveLimitOf } from '../../shared/live-limits.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import type { CommandRoute, LiveRoute, PanelRequest, Route } from '../bridge/panel/request.ts'
import type { Handlers } from '../bridge/request.ts'
import { isConnectionLost } from './live-bridge/errors.ts'
import { withPictureAddresses } from './pictures.ts'
import { type BackendArguments, type CallOptions, invokePythonSafe, withOptsJson, withVtsArg } from './python-bridge.ts'
import { vtsLiveBridge } from './vts-live-bridge.ts'

/** The ways in which the control panel's requests reach VTube Studio and its files. */

type Rows = Readonly<Record<string, PanelRequest<'positional' | 'record', never, never, Route | null>>>

/** The requests whose row names no route: they need a handler of their own. */
export type Unrouted<Table extends Rows> = {
  [Name in keyof Table as Table[Name]['route'] extends null ? Name : never]: Table[Name]
}

/** The handlers of all others. */
export function handlersByRoute<Table extends Rows>(table: Table): Handlers<Omit<Table, keyof Unrouted<Table>>> {
  const routed = Object.entries(table).flatMap(([name, { route }]) =>
    route ? [[name, (...args: readonly unknown[]) => answerBy(route, args)]] : [],
  )
  return Object.fromEntries(routed)
}

async function answerBy(route: Route, args: readonly unknown[]): Promise<PanelAnswer> {
  const payload = (route.payload as (...args: readonly unknown[]) => object)(...args)
  return withPictureAddresses(await ('action' in route ? askLive(route, payload) : runCommand(route, payload)))
}

function askLive({ action, isShared, attempts }: LiveRoute, payload: object): Promise<PanelAnswer> {
  const ask = () => liveVtsRetry(action, payload, { attempts, delayMs: 600 })
  return isShared ? sharedReads.run(`${action} ${JSON.stringify(payload)}`, ask) : ask()
}

/** Callers that read the same thing at the same moment share one request. */
const sharedReads = new SingleFlightByKey<PanelAnswer>()

function runCommand({ command, travels }: CommandRoute, payload: object): Promise<PanelAnswer> {
  if (travels === 'arguments') return invoke(command, withVtsArg({ ...payload }))
  return travels === 'alone' ? exclusiveLocalJson(command, payload) : localJson(command, payload)
}

/** One action on the resident bridge. Everything but a clear success is a failure. */
export async function liveVts<Members extends object>(
  action: string,
  payload: object = {},
): Promise<PanelAnswer<Members>> {
  const limit = liveLimitOf(action, { ...payload })
  const answer: unknown = await vtsLiveBridge.call(action, { ...payload, ...withVtsArg() }, limit)
  return isSuccess<Members>(answer) ? answer : liveFailure(answer, `VTS live ${action} failed`)
}

/** A move that newer ones may overtake; the bridge's answer lies in `data`. */
export async function liveMove<Members extends object>(
  send: (payload: UnknownRecord) => Promise<unknown>,
  move: object,
  fallbackError: string,
): Promise<PanelAnswer<{ readonly data: Members }>> {
  const answer = await send({ ...move, ...withVtsArg() })
  return isSuccess<Members>(answer) ? { success: true, data: answer } : liveFailure(answer, fallbackError)
}

/** The members are those of the backend's own types; it belongs to this program and is not checked again. */
function isSuccess<Members>(answer: unknown): answer is Members & { readonly success: true } {
  return isRecord(answer) && answer.success === true
}

function liveFailure(answer: unknown, fallbackError: string): Failure {
  const { error, error_en, error_ja, reason } = isRecord(answer) ? answer : {}
  return {
    success: false,
    error: textOf(error) || fallbackError,
    ...(textOf(error_en) ? { error_en: textOf(error_en) } : {}),
    ...(textOf(error_ja) ? { error_ja: textOf(error_ja) } : {}),
    ...(textOf(reason) ? { reason } : {}),
    data: answer,
  }
}

interface Retry {
  readonly attempts: number
  readonly delayMs: number
  /** Another try would not change this. */
  readonly isFinal?: (answer: Failure) => boolean
}

export async function liveVtsRetry<Members extends object>(
  action: string,
  payload: object,
  { attempts, delayMs, isFinal = () => false }: Retry,
): Promise<PanelAnswer<Members>> {
  for (let attempt = 1; ; attempt += 1) {
    const answer = await liveVts<Members>(action, payload)
    if (answer.success || attempt >= attempts || isFinal(answer)) return answer
    await delay(delayMs)
  }
}

/** Asks the bridge, and a backend command of its own when the connection to the bridge fails. */
export async function liveVtsWithLocalFallback<Members extends object>(
  action: string,
  command: string,
  opts: object,
): Promise<PanelAnswer<Members>> {
  const answer = await liveVts<Members>(action, { opts })
  if (answer.success || !isConnectionLost(answer.error ?? '')) return answer
  console.warn(`[${command}] live bridge failed, falling back to one-shot backend:`, answer.error)
  return exclusiveLocalJson(command, opts)
}

/** A Windows command line ends at 32,767 characters, and each quotation mark of a record takes two of them. */
const longestInlineRecord = 15_000

export function localJson<Members extends object>(
  command: string,
  payload: object,
  options: CallOptions = {},
): Promise<PanelAnswer<Members>> {
  const args = withOptsJson(payload, withVtsArg())
  const record = String(args.opts_json)
  return record.length > longestInlineRecord ? invokeWithFile(command, record, options) : invoke(command, args, options)
}

export function localJsonViaFile<Members extends object>(
  command: string,
  payload: object,
): Promise<PanelAnswer<Members>> {
  return invokeWithFile(command, JSON.stringify(payload))
}

async function invokeWithFile<Members extends object>(
  command: string,
  record: string,
  options: CallOptions = {},
): Promise<PanelAnswer<Members>> {
  const name = `cp-share-payload-${Date.now()}-${randomBytes(6).toString('hex')}.json`
  const file = path.join(os.tmpdir(), name)
  try {
    await writeFile(file, record, { mode: 0o600 })
    return await invoke(command, { ...withVtsArg(), opts_json: `@${file}` }, options)
  } finally {
    await rm(file, { force: true }).catch(() => {})
  }
}

/**
 * For work that may reload the model or restart VTube Studio: the bridge is away meanwhile. It goes on when the launcher
 * ends, or VTube Studio would stay closed before the viewers' eyes.
 */
function exclusiveLocalJson<Members extends object>(command: string, payload: object): Promise<PanelAnswer<Members>> {
  return vtsLiveBridge.runExclusiveOneShot(() => localJson<Members>(command, payload, { outlivesLauncher: true }))
}

export function invoke<Members extends object>(
  command: string,
  args: BackendArguments = {},
  options: CallOptions = {},
): Promise<PanelAnswer<Members>> {
  return invokePythonSafe(command, args, options) as Promise<PanelAnswer<Members>>
}
