import type { CommandName } from '../../backend/commands/index.ts'
import type { Failure } from '../../backend/vts/action.ts'
import type { LiveActions } from '../../backend/vts/actions/index.ts'
import { SingleFlightByKey } from '../../shared/async/single-flight.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { type Answer, isConnectionLost } from '../../shared/results.ts'
import type { CommandRoute, LiveRoute, PanelRequest, Route } from '../bridge/panel/request.ts'
import type { Handlers } from '../bridge/request.ts'
import { bridgeFailure, withReason } from './live-bridge/errors.ts'
import { withPictureAddresses } from './pictures.ts'
import { type BackendArguments, invokePythonSafe, withOptsJson, withVtsArg } from './python-bridge.ts'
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

async function answerBy(route: Route, args: readonly unknown[]): Promise<Answer> {
  const payload = (route.payload as (...args: readonly unknown[]) => object)(...args)
  return withPictureAddresses(await ('action' in route ? askLive(route, payload) : runCommand(route, payload)))
}

function askLive({ action, isShared, attempts }: LiveRoute, payload: object): Promise<Answer> {
  const ask = () => liveVtsRetry(action, payload, { attempts, delayMs: 600 })
  return isShared ? sharedReads.run(`${action} ${JSON.stringify(payload)}`, ask) : ask()
}

/** Callers that read the same thing at the same moment share one request. */
const sharedReads = new SingleFlightByKey<Answer>()

function runCommand({ command, travels }: CommandRoute, payload: object): Promise<Answer> {
  if (travels === 'arguments') return invoke(command, withVtsArg({ ...payload }))
  return travels === 'alone' ? exclusiveLocalJson(command, payload) : localJson(command, payload)
}

/** One action on the resident bridge. Everything but a clear success is a failure. */
export async function liveVts<Members extends object>(
  action: keyof LiveActions,
  payload: object = {},
): Promise<Answer<Members>> {
  const answer: unknown = await vtsLiveBridge.call(action, { ...payload, ...withVtsArg() })
  return isSuccess<Members>(answer) ? answer : liveFailure(answer, `VTS live ${action} failed`)
}

/** A move that newer ones may overtake; the bridge's answer lies in `data`. */
export async function liveMove<Members extends object>(
  send: (payload: UnknownRecord) => Promise<unknown>,
  move: object,
  fallbackError: string,
): Promise<Answer<{ readonly data: Members }>> {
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
    ...(textOf(reason) ? { reason: textOf(reason) } : {}),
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
  action: keyof LiveActions,
  payload: object,
  { attempts, delayMs, isFinal = () => false }: Retry,
): Promise<Answer<Members>> {
  for (let attempt = 1; ; attempt += 1) {
    const answer = await liveVts<Members>(action, payload)
    if (answer.success || attempt >= attempts || isFinal(answer)) return answer
    await delay(delayMs)
  }
}

/** Asks the bridge, and a backend command of its own when the connection to the bridge fails. */
export async function liveVtsWithLocalFallback<Members extends object>(
  action: keyof LiveActions,
  command: CommandName,
  opts: object,
): Promise<Answer<Members>> {
  const answer = await liveVts<Members>(action, { opts })
  if (answer.success || !isConnectionLost(answer)) return answer
  console.warn(`[${command}] live bridge failed, falling back to one-shot backend:`, answer.error)
  return exclusiveLocalJson(command, opts)
}

export function localJson<Members extends object>(command: CommandName, payload: object): Promise<Answer<Members>> {
  return invoke(command, withOptsJson(payload, withVtsArg()))
}

/** For work that may reload the model or restart VTube Studio: the bridge is away meanwhile. */
function exclusiveLocalJson<Members extends object>(command: CommandName, payload: object): Promise<Answer<Members>> {
  const run = () => localJson<Members>(command, payload)
  return vtsLiveBridge.runExclusiveOneShot(run).catch(error => bridgeFailure(error))
}

export async function invoke<Members extends object>(
  command: CommandName,
  args: BackendArguments = {},
): Promise<Answer<Members>> {
  return withReason((await invokePythonSafe(command, args)) as Answer<Members>)
}
