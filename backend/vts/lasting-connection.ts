import type { UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { Connection } from './connection.ts'
import { ActionFailure, ApiClosed, ConnectionLost, SessionClosed, texts, VtsRefusal } from './errors.ts'
import type { Installation } from './installation.ts'
import { isRefused, signIn } from './permission.ts'
import { otherPort, ownPort } from './plugin-port.ts'
import type { AnswerOf, DataOf, RequestType } from './requests.ts'

export interface LastingConnectionListener {
  /** VTube Studio has let us in; it has forgotten what an earlier connection asked for. */
  connected(): void
  lost(): void
  event(name: string, data: UnknownRecord): void
}

type State =
  | { readonly kind: 'connecting' | 'away' | 'asking' | 'refused' }
  | { readonly kind: 'connected'; readonly connection: Connection }

const shortestRest = 250
const longestRest = 2000
/** A sign-in without an answer is tried again on another connection, each time with more patience: VTube Studio may be busy. */
const shortestPatience = 1000
const longestPatience = 30_000
/** Who clicks this fast sees no failure; all others are told what to do. */
const quickAnswer = 500

/** Connects, signs in, and does both again whenever VTube Studio went away, until `close`. */
export class LastingConnection {
  readonly #installation: Installation | null
  readonly #listener: LastingConnectionListener
  readonly #log: (text: string) => void
  readonly #watchers = new Set<() => void>()
  #state: State = { kind: 'connecting' }
  /** Also one that is not signed in yet. */
  #open: Connection | undefined
  #wanted = false
  #closed = false
  #told = ''
  #hasAsked = false
  /** At the last attempt. */
  #isApiClosed = false
  #endRest = () => {}

  constructor(installation: Installation | null, listener: LastingConnectionListener, log: (text: string) => void) {
    this.#installation = installation
    this.#listener = listener
    this.#log = log
    void this.#keep()
  }

  async request<Type extends RequestType>(
    type: Type,
    data: DataOf<Type>,
    milliseconds: number,
  ): Promise<AnswerOf<Type>> {
    if (this.#closed) throw new SessionClosed('The session is closed')
    const deadline = Date.now() + milliseconds
    const connection = this.#connection ?? (await this.reach(milliseconds))
    try {
      return await connection.request(type, data, deadline - Date.now())
    } catch (error) {
      if (!(error instanceof VtsRefusal) || !signedOut.has(error.errorID)) throw error
      connection.close()
      if (error.errorID !== notSignedIn) throw error
      return (await this.reach(deadline - Date.now())).request(type, data, deadline - Date.now())
    }
  }

  /** Where VTube Studio listens to us; 0 while it does not. */
  get port(): number {
    return this.#connection?.port ?? 0
  }

  /** Why a request would fail now, or `connected`. */
  get state(): State['kind'] {
    return this.#state.kind
  }

  /** VTube Studio has shown its user the question whether we may come in. */
  get hasAsked(): boolean {
    return this.#hasAsked
  }

  /** Waits for the attempt that runs, or has one made now. Throws when it fails or when the user's permission is missing. */
  async reach(milliseconds: number): Promise<Connection> {
    const deadline = Date.now() + milliseconds
    if (this.#state.kind === 'away' && !this.#closed) {
      this.#hurry()
      await this.#change(milliseconds)
    }
    while (this.#state.kind === 'connecting' && !this.#closed && Date.now() < deadline) {
      await this.#change(deadline - Date.now())
    }
    if (this.#state.kind === 'asking') await this.#change(Math.min(quickAnswer, deadline - Date.now()))
    if (this.#connection) return this.#connection
    if (this.#state.kind === 'asking') throw new ActionFailure(texts.permissionAsked)
    if (this.#state.kind === 'refused') throw new ActionFailure(texts.permissionRefused)
    throw new (this.#isApiClosed ? ApiClosed : ConnectionLost)('VTube Studio cannot be reached')
  }

  async waitUntilConnected(milliseconds: number): Promise<boolean> {
    const deadline = Date.now() + milliseconds
    while (!this.#connection && !this.#closed && Date.now() < deadline) {
      this.#hurry()
      await this.#change(deadline - Date.now())
    }
    return this.#connection !== null
  }

  close(): void {
    this.#closed = true
    this.#open?.close()
    this.#endRest()
    for (const tell of [...this.#watchers]) tell()
  }

  #hurry(): void {
    this.#wanted = true
    this.#endRest()
  }

  get #connection(): Connection | null {
    return this.#state.kind === 'connected' ? this.#state.connection : null
  }

  async #keep(): Promise<void> {
    let patience = shortestPatience
    for (let failures = 0; !this.#closed; failures += 1) {
      this.#wanted = false
      this.#enter({ kind: 'connecting' })
      const lost = Promise.withResolvers<void>()
      const connection = await this.#connect(failures, patience, lost.resolve)
      patience = connection === 'silent' ? Math.min(patience * 2, longestPatience) : shortestPatience
      if (connection === 'silent') continue
      if (connection) {
        failures = 0
        this.#enter({ kind: 'connected', connection })
        this.#listener.connected()
        await lost.promise
        this.#enter({ kind: 'away' })
        this.#listener.lost()
      }
      await this.#rest(Math.min(shortestRest * 2 ** failures, longestRest))
    }
  }

  async #findPort(failures: number): Promise<number> {
    const other = failures % 8 === 7 && this.#installation ? await otherPort(this.#installation) : null
    return other ?? ownPort(this.#installation)
  }

  /**
   * Null when VTube Studio is away or does not let us in; the state then says which. `silent`: it has taken the connection
   * and not answered.
   */
  async #connect(failures: number, patience: number, lost: () => void): Promise<Connection | 'silent' | null> {
    const folder = this.#installation?.folder ?? ''
    try {
      if (!(await isRefused(folder))) {
        const connection = await Connection.open(await this.#findPort(failures), 5000, {
          event: (name, data) => this.#listener.event(name, data),
          closed: () => {
            if (this.#connection) this.#enter({ kind: 'away' })
            lost()
          },
        })
        this.#open = connection
        this.#isApiClosed = false
        if (this.#closed) connection.close()
        if (await signIn(connection, folder, patience, () => this.#enter({ kind: 'asking' }))) return connection
      }
      this.#enter({ kind: 'refused' })
    } catch (error) {
      if (error instanceof ConnectionLost && this.#open?.isOpen) {
        this.#open.close()
        return 'silent'
      }
      this.#isApiClosed = error instanceof ApiClosed || (error instanceof VtsRefusal && error.errorID === switchedOff)
      this.#enter({ kind: 'away' })
      if (!(error instanceof ConnectionLost)) this.#log(`VTube Studio does not let us in: ${errorText(error)}`)
    }
    this.#open?.close()
    return null
  }

  #enter(state: State): void {
    if (state.kind === this.#state.kind) return
    this.#state = state
    if (state.kind === 'asking') this.#hasAsked = true
    if (!this.#closed && state.kind !== 'connecting' && state.kind !== this.#told) {
      this.#told = state.kind
      this.#log(`VTube Studio: ${state.kind}`)
    }
    for (const tell of [...this.#watchers]) tell()
  }

  /** The next change of state, or the end of the time. */
  #change(milliseconds: number): Promise<void> {
    return new Promise(resolve => {
      const finish = () => {
        this.#watchers.delete(finish)
        clearTimeout(timer)
        resolve()
      }
      const timer = setTimeout(finish, Math.max(milliseconds, 1))
      this.#watchers.add(finish)
    })
  }

  /** Ends early when somebody waits for VTube Studio, but never before the shortest rest. */
  #rest(milliseconds: number): Promise<void> {
    const started = Date.now()
    return new Promise(resolve => {
      let timer = setTimeout(resolve, milliseconds)
      this.#endRest = () => {
        clearTimeout(timer)
        timer = setTimeout(resolve, this.#closed ? 0 : Math.max(started + shortestRest - Date.now(), 0))
      }
      if (this.#wanted || this.#closed) this.#endRest()
    })
  }
}

/** API switched off, not signed in, permission withdrawn: the next connection signs in again. */
const signedOut = new Set([1, 8, 50])
const notSignedIn = 8
const switchedOff = 1
