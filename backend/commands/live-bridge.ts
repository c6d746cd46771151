import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { setFlagsFromString } from 'node:v8'
import { isSamePath } from '../../platform/files.ts'
import { runningVtsFolders } from '../../platform/vts-search.ts'
import { LatestWins } from '../../shared/async/latest-wins.ts'
import { withTimeLimit } from '../../shared/async/time-limit.ts'
import { type actionLimits, type commandLimits, liveLimitOf } from '../../shared/live-limits.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { type Answer, errorText } from '../../shared/results.ts'
import { normalizeVirtualDrive } from '../../shared/virtual-drive.ts'
import type { Command } from '../command.ts'
import { ActionFailure, failed, failureOf, folderUnknown, stackOf, unexpectedFailure } from '../failures.ts'
import { takeWarnings } from '../notices.ts'
import type { Action, ActionContext } from '../vts/action.ts'
import { createActions } from '../vts/actions/index.ts'
import { moveItem } from '../vts/actions/item-moves.ts'
import { ModelStyles } from '../vts/actions/styles.ts'
import { ConnectionLost } from '../vts/errors.ts'
import { type Installation, installationAt } from '../vts/installation.ts'
import { returnMissingModel, whenReloadsFinished } from '../vts/model-file-reload.ts'
import { restorePendingKeys } from '../vts/pending-keys.ts'
import { LiveSession, withinBudget } from '../vts/session.ts'
import type { StyleGroup } from '../vts/tint-composition.ts'

/**
 * Keeps the launcher's connection to VTube Studio. Reads one JSON request per line from its input, and writes one JSON
 * answer for each as soon as it is ready. Also reports VTube Studio's events. Ends when its input closes.
 */
export const liveBridge: Command = async ({ args, log }) => {
  // Thousands of short-lived answers would make V8 keep some 150 MB of heap.
  setFlagsFromString('--semi-space-growth-factor=1')
  const defaults = { vts: args.vtsFolder, mount: args.driveLetter }
  // Writing fails when the launcher has just ended; the input closes soon after.
  process.stdout.on('error', () => {})
  const bridge = new LiveBridge(defaults, writeMessage, withoutRepeats(log))
  writeMessage({ type: 'ready' })
  const lines = createInterface({ input: process.stdin }).on('line', line => bridge.handleLine(line))
  await once(lines, 'close')
  await bridge.close()
  // Requests that VTube Studio never answers must not keep the process alive.
  setTimeout(() => process.exit(), 1000).unref()
  return null
}

function writeMessage(message: object): void {
  process.stdout.write(`${JSON.stringify(message)}\n`)
}

/** Skips repeated log lines: the panel asks every few seconds, also while VTube Studio is closed. */
function withoutRepeats(log: (text: string) => void): (text: string) => void {
  let last = ''
  return text => {
    if (text !== last) log(text)
    last = text
  }
}

interface Defaults {
  /** Empty when the caller doesn't know the VTube Studio folder. */
  readonly vts: string
  readonly mount: string
}

interface Request {
  readonly id: number
  readonly command: string
  readonly payload: UnknownRecord
}

/** The connection to the VTube Studio of one folder, and the actions that use it. */
interface Connection {
  readonly folder: string
  readonly session: LiveSession
  readonly styles: ModelStyles
  /** Actions behind the `call` command. Those in `commands` are commands themselves. */
  readonly actions: Readonly<Record<string, Action>>
  readonly commands: Readonly<Record<string, Action>>
}

const transferMs = 300

export class LiveBridge {
  readonly #write: (message: object) => void
  readonly #log: (text: string) => void
  readonly #running = new Set<Promise<void>>()
  #mount: string
  #connection: Connection

  constructor(defaults: Defaults, write: (message: object) => void, log: (text: string) => void) {
    this.#write = write
    this.#log = log
    this.#mount = defaults.mount
    this.#connection = this.#open(defaults.vts, [])
  }

  handleLine(line: string): void {
    const request = requestIn(line)
    if (!request) return
    const answering = this.#answer(request).finally(() => this.#running.delete(answering))
    this.#running.add(answering)
  }

  /** Waits up to 3 s for running actions, which may be writing files. */
  async close(): Promise<void> {
    const error = () => new Error('Some actions are still at work')
    const pendingActions = Promise.allSettled([...this.#running, whenReloadsFinished()])
    await withTimeLimit(pendingActions, { milliseconds: 3000, error }).catch(() => {})
    closeConnection(this.#connection)
  }

  async #answer({ id, command, payload }: Request): Promise<void> {
    const data = { ...(await this.#runAction(command, payload)), ...takeWarnings() }
    this.#write({ type: 'response', id, success: data.success, data })
  }

  async #runAction(command: string, payload: UnknownRecord): Promise<Answer> {
    const name = command === 'call' ? textOf(payload.action) : command
    const connection = this.#connectionFor(payload)
    const known = command === 'call' ? connection.actions : connection.commands
    const action = Object.hasOwn(known, name) ? known[name] : undefined
    if (!action) return unknownAction
    const milliseconds = liveLimitOf(command, payload) - transferMs
    const error = () => new ConnectionLost(`${name} has not ended in time`)
    try {
      return await withTimeLimit(action(this.#contextFor(connection, payload, milliseconds)), { milliseconds, error })
    } catch (error) {
      const failure = failureOf(error)
      this.#log(`${name}: ${failure ? errorText(error) : stackOf(error)}`)
      return failure ?? unexpectedFailure
    }
  }

  /** Applies the VTube Studio folder and drive letter that the request brings; empty values change nothing. */
  #connectionFor(payload: UnknownRecord): Connection {
    const folder = textOf(payload.vts)
    this.#mount = normalizeVirtualDrive(textOf(payload.mount), this.#mount)
    if (folder !== '' && !isSamePath(folder, this.#connection.folder)) {
      closeConnection(this.#connection)
      this.#connection = this.#open(folder, this.#connection.styles.wanted)
    }
    return this.#connection
  }

  #contextFor(connection: Connection, payload: UnknownRecord, milliseconds: number): ActionContext {
    const deadline = performance.now() + milliseconds
    const remaining = () => deadline - performance.now()
    return {
      session: withinBudget(connection.session, remaining),
      unlimitedSession: connection.session,
      installation: () => installationOf(connection.folder),
      driveLetter: this.#mount,
      payload,
      remaining,
      log: this.#log,
    }
  }

  #open(folder: string, wanted: readonly StyleGroup[]): Connection {
    const log = this.#log
    const installation = () => installationOf(folder)
    const session = new LiveSession(folder === '' ? null : installationAt(folder), log)
    const notify = (isConnected: boolean) => this.#write({ type: 'vts', isConnected })
    session.onConnected(() => notify(true))
    session.onLost(() => notify(false))
    session.on('ModelLoadedEvent', () => notify(true))
    session.on('BackgroundChangedEvent', ({ backgroundName: name }) => this.#write({ type: 'background', name }))
    session.on('ItemEvent', ({ itemEventType }) => {
      if (!/clicked$/i.test(itemEventType)) this.#write({ type: 'items' })
    })
    session.onConnected(() => {
      installation().then(
        vtsInstallation => returnMissingModel(session, vtsInstallation, log),
        () => {},
      )
    })
    session.on('ModelLoadedEvent', async ({ modelLoaded, modelID }) => {
      const vtsInstallation = modelLoaded ? await installation().catch(() => null) : null
      if (vtsInstallation) await restorePendingKeys(vtsInstallation.models, modelID, log)
    })
    const styles = new ModelStyles({ session, installation, wanted, log })
    const actions = createActions(session) satisfies Readonly<Record<keyof typeof actionLimits, Action>>
    const commands: Readonly<Record<keyof typeof commandLimits, Action>> = {
      ...styles.actions,
      move_model: actions.move_model,
      move_item: newestMoves(),
    }
    return { folder, session, styles, actions, commands }
  }
}

function closeConnection({ session, styles }: Connection): void {
  styles.close()
  session.close()
}

const unknownAction = failed({ zh: '未知操作', en: 'Unknown action', ja: '不明な操作です' }, { code: 'UNKNOWN_ACTION' })

/** Uses the running VTube Studio when the caller gives no folder. */
async function installationOf(folder: string): Promise<Installation> {
  const known = folder || (await runningVtsFolders())[0]
  if (!known) throw new ActionFailure(folderUnknown)
  return installationAt(known)
}

/** Sends one move of a dragged item at a time, then only the newest; moves in between are skipped. */
function newestMoves(): Action {
  const items = new Map<string, LatestWins<ActionContext, Answer>>()
  return async context => {
    const item = textOf(context.payload.instanceId) || textOf(context.payload.item_instance_id)
    const superseded = () => ({ success: true, skipped: true, superseded: true }) as const
    const moves = items.get(item) ?? new LatestWins<ActionContext, Answer>({ run: moveItem, superseded })
    items.set(item, moves)
    try {
      return await moves.submit(context)
    } finally {
      if (moves.idle) items.delete(item)
    }
  }
}

/** Null for a line without a request id, which can't be answered. */
function requestIn(line: string): Request | null {
  try {
    const request: unknown = JSON.parse(line)
    if (!isRecord(request) || typeof request.id !== 'number') return null
    const payload = isRecord(request.payload) ? request.payload : {}
    return { id: request.id, command: textOf(request.command), payload }
  } catch {
    return null
  }
}
