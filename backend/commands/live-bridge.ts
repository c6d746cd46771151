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
import { diskFailureOf } from '../disk-faults.ts'
import { takeWarnings } from '../notices.ts'
import type { Action, ActionContext } from '../vts/action.ts'
import { createActions } from '../vts/actions/index.ts'
import { moveItem } from '../vts/actions/item-moves.ts'
import { ModelStyles } from '../vts/actions/styles.ts'
import { ActionFailure, ConnectionLost, failed, failureOf, stackOf, texts } from '../vts/errors.ts'
import { type Installation, installationAt } from '../vts/installation.ts'
import { returnMissingModel, stageAtRest } from '../vts/model-file-reload.ts'
import { LiveSession, withinBudget } from '../vts/session.ts'
import type { StyleGroup } from '../vts/tint-composition.ts'
import { restoreWaitingKeys } from '../vts/waiting-keys.ts'

/**
 * Stays with the launcher and holds its connection to VTube Studio. One JSON request comes in on each line, one JSON
 * answer goes out for it, in the order in which they are done. What VTube Studio does by itself is told unasked. Ends when
 * its input closes.
 */
export const liveBridge: Command = async ({ args, log }) => {
  // Answers come and go by the thousand and nothing stays; the runtime would keep some 150 MB ready for them.
  setFlagsFromString('--semi-space-growth-factor=1')
  const place = { vts: args.vtsFolder, mount: args.driveLetter }
  // The launcher may go away with an answer on its way; the end of the input follows.
  process.stdout.on('error', () => {})
  const bridge = new LiveBridge(place, writeMessage, withoutRepeats(log))
  writeMessage({ type: 'ready' })
  const lines = createInterface({ input: process.stdin }).on('line', line => bridge.take(line))
  await once(lines, 'close')
  await bridge.close()
  // Whatever still hangs on VTube Studio must not keep the process.
  setTimeout(() => process.exit(), 1000).unref()
  return null
}

function writeMessage(message: object): void {
  process.stdout.write(`${JSON.stringify(message)}\n`)
}

/** The panel asks every few seconds, also while VTube Studio is away. */
function withoutRepeats(log: (text: string) => void): (text: string) => void {
  let last = ''
  return text => {
    if (text !== last) log(text)
    last = text
  }
}

interface Place {
  /** Empty when the caller knows no VTube Studio folder. */
  readonly vts: string
  readonly mount: string
}

interface Request {
  readonly id: number
  readonly command: string
  readonly payload: UnknownRecord
}

/** What belongs to one VTube Studio folder. */
interface Work {
  readonly folder: string
  readonly session: LiveSession
  readonly styles: ModelStyles
  /** What `call` knows, and what are commands of their own. */
  readonly actions: Readonly<Record<string, Action>>
  readonly commands: Readonly<Record<string, Action>>
}

const wayBack = 300

export class LiveBridge {
  readonly #write: (message: object) => void
  readonly #log: (text: string) => void
  readonly #running = new Set<Promise<void>>()
  #mount: string
  #work: Work

  constructor(place: Place, write: (message: object) => void, log: (text: string) => void) {
    this.#write = write
    this.#log = log
    this.#mount = place.mount
    this.#work = this.#open(place.vts, [])
  }

  take(line: string): void {
    const request = requestIn(line)
    if (!request) return
    const answering = this.#answer(request).finally(() => this.#running.delete(answering))
    this.#running.add(answering)
  }

  /** What changes files is given the time to end. */
  async close(): Promise<void> {
    const error = () => new Error('Some actions are still at work')
    const work = Promise.allSettled([...this.#running, stageAtRest()])
    await withTimeLimit(work, { milliseconds: 3000, error }).catch(() => {})
    closeWork(this.#work)
  }

  async #answer({ id, command, payload }: Request): Promise<void> {
    const data = { ...(await this.#carryOut(command, payload)), ...takeWarnings() }
    this.#write({ type: 'response', id, success: data.success, data })
  }

  async #carryOut(command: string, payload: UnknownRecord): Promise<Answer> {
    const name = command === 'call' ? textOf(payload.action) : command
    const work = this.#workAt(payload)
    const known = command === 'call' ? work.actions : work.commands
    const action = Object.hasOwn(known, name) ? known[name] : undefined
    if (!action) return failed(texts.unknownAction, { code: 'UNKNOWN_ACTION' })
    const milliseconds = liveLimitOf(command, payload) - wayBack
    const error = () => new ConnectionLost(`${name} has not ended in time`)
    try {
      return await withTimeLimit(action(this.#contextFor(work, payload, milliseconds)), { milliseconds, error })
    } catch (error) {
      const failure = failureOf(error) ?? diskFailureOf(error)
      this.#log(`${name}: ${failure ? errorText(error) : stackOf(error)}`)
      return failure ?? failed(texts.ownFault)
    }
  }

  /** Each request carries the folder and the letter of the moment; empty ones leave them as they are. */
  #workAt(payload: UnknownRecord): Work {
    const folder = textOf(payload.vts)
    this.#mount = normalizeVirtualDrive(textOf(payload.mount), this.#mount)
    if (folder !== '' && !isSamePath(folder, this.#work.folder)) {
      closeWork(this.#work)
      this.#work = this.#open(folder, this.#work.styles.wanted)
    }
    return this.#work
  }

  #contextFor(work: Work, payload: UnknownRecord, milliseconds: number): ActionContext {
    const deadline = performance.now() + milliseconds
    const remaining = () => deadline - performance.now()
    return {
      session: withinBudget(work.session, remaining),
      lasting: work.session,
      installation: () => installationOf(work.folder),
      driveLetter: this.#mount,
      payload,
      remaining,
      log: this.#log,
    }
  }

  #open(folder: string, wanted: readonly StyleGroup[]): Work {
    const log = this.#log
    const installation = () => installationOf(folder)
    const session = new LiveSession(folder === '' ? null : installationAt(folder), log)
    const tell = (isConnected: boolean) => this.#write({ type: 'vts', isConnected })
    session.onConnected(() => tell(true))
    session.onLost(() => tell(false))
    session.on('ModelLoadedEvent', () => tell(true))
    session.onConnected(() => {
      installation().then(
        place => returnMissingModel(session, place, log),
        () => {},
      )
    })
    session.on('ModelLoadedEvent', async ({ modelLoaded, modelID }) => {
      const place = modelLoaded ? await installation().catch(() => null) : null
      if (place) await restoreWaitingKeys(place.models, modelID, log)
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

function closeWork({ session, styles }: Work): void {
  styles.close()
  session.close()
}

/** Without a folder from the caller the running VTube Studio is meant. */
async function installationOf(folder: string): Promise<Installation> {
  const known = folder || (await runningVtsFolders())[0]
  if (!known) throw new ActionFailure(texts.folderUnknown)
  return installationAt(known)
}

/** While an item is dragged, one move is on its way and the newest waits; those between are never sent. */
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

/** Null for what nobody could be answered about. */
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
