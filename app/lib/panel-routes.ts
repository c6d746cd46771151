import { randomBytes } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import type { PanelAnswer } from '../bridge/control-panel.ts'
import { isConnectionLost } from './live-bridge/errors.ts'
import { type BackendArguments, invokePythonSafe, withOptsJson, withVtsArg } from './python-bridge.ts'
import { vtsLiveBridge } from './vts-live-bridge.ts'

/** The ways in which the control panel's requests reach VTube Studio and its files. */

/** One action on the resident bridge. Everything but a clear success is a failure. */
export async function liveVts(action: string, payload: UnknownRecord = {}, budget = 2500): Promise<PanelAnswer> {
  const answer: unknown = await vtsLiveBridge.call(action, { ...payload, ...withVtsArg() }, budget)
  if (isRecord(answer) && answer.success === true) return answer as PanelAnswer
  return liveFailure(answer, `VTS live ${action} failed`)
}

/** A move that newer ones may overtake; the bridge's answer lies in `data`. */
export async function liveMove(
  send: (payload: UnknownRecord) => Promise<unknown>,
  move: UnknownRecord,
  fallbackError: string,
): Promise<PanelAnswer> {
  const answer = await send({ ...move, ...withVtsArg() })
  if (isRecord(answer) && answer.success === true) return { success: true, data: answer }
  return liveFailure(answer, fallbackError)
}

function liveFailure(answer: unknown, fallbackError: string): PanelAnswer {
  const error = (isRecord(answer) && textOf(answer.error)) || fallbackError
  return { success: false, error, data: answer }
}

const readsInFlight = new Map<string, Promise<PanelAnswer>>()

/** Callers that read the same thing at the same moment share one request. */
export function coalesceLiveRead(key: string, read: () => Promise<PanelAnswer>): Promise<PanelAnswer> {
  const running = readsInFlight.get(key)
  if (running) return running
  const result = Promise.resolve()
    .then(read)
    .finally(() => {
      if (readsInFlight.get(key) === result) readsInFlight.delete(key)
    })
  readsInFlight.set(key, result)
  return result
}

export interface Attempts {
  readonly attempts: number
  readonly timeoutMs: number
  readonly delayMs: number
}

export async function liveVtsRetry(action: string, payload: UnknownRecord, options: Attempts): Promise<PanelAnswer> {
  for (let attempt = 1; ; attempt += 1) {
    const answer = await liveVts(action, payload, options.timeoutMs)
    if (answer.success || attempt >= options.attempts) return answer
    await delay(options.delayMs)
  }
}

/** Asks the bridge, and a backend command of its own when the connection to the bridge fails. */
export async function liveVtsWithLocalFallback(
  action: string,
  command: string,
  opts: UnknownRecord,
  budget: number,
): Promise<PanelAnswer> {
  const answer = await liveVts(action, { opts }, budget)
  if (answer.success || !isConnectionLost(answer.error ?? '')) return answer
  console.warn(`[${command}] live bridge failed, falling back to one-shot backend:`, answer.error)
  return exclusiveLocalJson(command, opts)
}

/** A backend command with its own arguments first. */
export function localWithVtsPath(command: string, args: BackendArguments = {}): Promise<PanelAnswer> {
  return invoke(command, withVtsArg(args))
}

/** A Windows command line ends at 32,767 characters, and each quotation mark of a record takes two of them. */
const longestInlineRecord = 15_000

export function localJson(command: string, payload: unknown): Promise<PanelAnswer> {
  const args = withOptsJson(payload, withVtsArg())
  const record = String(args.opts_json)
  return record.length > longestInlineRecord ? invokeWithFile(command, record) : invoke(command, args)
}

export function localJsonViaFile(command: string, payload: UnknownRecord): Promise<PanelAnswer> {
  return invokeWithFile(command, JSON.stringify(payload))
}

async function invokeWithFile(command: string, record: string): Promise<PanelAnswer> {
  const name = `cp-share-payload-${Date.now()}-${randomBytes(6).toString('hex')}.json`
  const file = path.join(os.tmpdir(), name)
  try {
    await writeFile(file, record, { mode: 0o600 })
    return await invoke(command, { ...withVtsArg(), opts_json: `@${file}` })
  } finally {
    await rm(file, { force: true }).catch(() => {})
  }
}

/** For work that may reload the model or restart VTube Studio: the bridge is away meanwhile. */
export function exclusiveLocalJson(command: string, payload: unknown): Promise<PanelAnswer> {
  return vtsLiveBridge.runExclusiveOneShot(() => localJson(command, payload))
}

export function invoke(command: string, args: BackendArguments = {}): Promise<PanelAnswer> {
  return invokePythonSafe(command, args) as Promise<PanelAnswer>
}
