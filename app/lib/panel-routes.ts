import type { CommandName } from '../../backend/commands/index.ts'
import type { Failure } from '../../backend/failures.ts'
import type { LiveActions } from '../../backend/vts/actions/index.ts'
import { SingleFlightByKey } from '../../shared/async/single-flight.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord, recordOf, textOf, type UnknownRecord } from '../../shared/records.ts'
import { type Answer, isConnectionLost } from '../../shared/results.ts'
import { errorMembersOf } from '../../shared/text.ts'
import type { AnyCommandRequest } from '../bridge/command-request.ts'
import type { AnyLiveRequest } from '../bridge/panel/request.ts'
import type { Family, Handlers } from '../bridge/request.ts'
import { withImageAddresses } from './image-addresses.ts'
import { bridgeFailure, isBridgeFailure, withReason } from './live-bridge/errors.ts'
import { type BackendArguments, invokePythonSafe, withOptsJson, withVtsArg } from './python-bridge.ts'
import { handlersByCommand } from './service-answer.ts'
import { CONFIG, log } from './shared.ts'
import { vtsLiveBridge } from './vts-live-bridge.ts'

/** Answers the control panel's requests, through the live bridge or with a backend command. */

/** The requests that need a handler of their own, since neither a live action nor a backend command answers them. */
export type Unrouted<Rows extends Family> = {
  [Name in keyof Rows as Rows[Name] extends AnyLiveRequest | AnyCommandRequest ? never : Name]: Rows[Name]
}

/** Makes the handlers of all requests that a live action or a backend command answers. */
export function handlersByRoute<Rows extends Family>(rows: Rows): Handlers<Omit<Rows, keyof Unrouted<Rows>>> {
  const live = Object.entries(rows).flatMap(([name, row]) =>
    isLiveRequest(row) ? [[name, (...args: readonly unknown[]) => askLive(row, args)]] : [],
  )
  return { ...Object.fromEntries(live), ...handlersByCommand(rows, runCommand) }
}

function isLiveRequest(row: Family[string]): row is AnyLiveRequest {
  return 'action' in row
}

async function askLive(row: AnyLiveRequest, args: readonly unknown[]): Promise<Answer> {
  const { action, isShared, attempts } = row
  const payload = (row.payload as (...args: readonly unknown[]) => object)(...args)
  const ask = () => liveVtsRetry(action, payload, { attempts, delayMs: 600 })
  return withImageAddresses(await (isShared ? sharedReads.run(`${action} ${JSON.stringify(payload)}`, ask) : ask()))
}

/** Equal requests at the same moment share one answer. */
const sharedReads = new SingleFlightByKey<Answer>()

async function runCommand(
  { command, isExclusive }: AnyCommandRequest,
  args: (folder: BackendArguments) => BackendArguments,
): Promise<Answer> {
  const run = () => invoke(command, args(withVtsArg()))
  return withImageAddresses(await (isExclusive ? withoutLiveBridge(run) : run()))
}

/** Runs an action on the live bridge. Every answer without `success: true` counts as a failure. */
export async function liveVts<Members extends object>(
  action: keyof LiveActions,
  payload: object = {},
): Promise<Answer<Members>> {
  const answer: unknown = await vtsLiveBridge.call(action, { ...payload, ...withVtsArg() })
  return isSuccess<Members>(answer) ? answer : liveFailure(answer, `VTS live ${action} failed`)
}

/** Sends a move that a newer move may replace. The bridge's answer is in `data`. */
export async function liveMove<Members extends object>(
  send: (payload: UnknownRecord) => Promise<unknown>,
  move: object,
  fallbackError: string,
): Promise<Answer<{ readonly data: Members }>> {
  const answer = await send({ ...move, ...withVtsArg() })
  return isSuccess<Members>(answer) ? { success: true, data: answer } : liveFailure(answer, fallbackError)
}

/** Doesn't check the other members, since the answer comes from this program's own backend. */
function isSuccess<Members>(answer: unknown): answer is Members & { readonly success: true } {
  return isRecord(answer) && answer.success === true
}

function liveFailure(answer: unknown, fallbackError: string): Failure {
  const given = recordOf(answer)
  const reason = textOf(given.reason)
  return { success: false, error: fallbackError, ...errorMembersOf(given), ...(reason && { reason }), data: answer }
}

interface Retry {
  readonly attempts: number
  readonly delayMs: number
  /** Returns true for a failure that another attempt can't change. */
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

/**
 * Asks the live bridge, and runs a backend command instead if the bridge itself fails. The command stops the bridge and
 * all its open requests. It isn't run when our own bridge reports that VTube Studio doesn't answer, since the command
 * would get no answer either.
 */
export async function liveVtsWithLocalFallback<Members extends object>(
  action: keyof LiveActions,
  command: CommandName,
  opts: object,
): Promise<Answer<Members>> {
  const answer = await liveVts<Members>(action, { opts })
  if (answer.success || !isConnectionLost(answer)) return answer
  if (CONFIG.isOwnBackend && !isBridgeFailure(answer.data)) return answer
  log().warn(`[${command}] live bridge failed, falling back to one-shot backend:`, answer.error)
  return withoutLiveBridge(() => localJson(command, opts))
}

export function localJson<Members extends object>(command: CommandName, payload: object): Promise<Answer<Members>> {
  return invoke(command, withOptsJson(payload, withVtsArg()))
}

/** Stops the live bridge for a command that may reload the model or restart VTube Studio. */
function withoutLiveBridge<Members extends object>(run: () => Promise<Answer<Members>>): Promise<Answer<Members>> {
  return vtsLiveBridge.runExclusiveOneShot(run).catch(error => bridgeFailure(error))
}

export async function invoke<Members extends object>(
  command: CommandName,
  args: BackendArguments = {},
): Promise<Answer<Members>> {
  return withReason((await invokePythonSafe(command, args)) as Answer<Members>)
}
