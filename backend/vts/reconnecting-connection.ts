import type { UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { ActionFailure } from '../failures.ts'
import { Connection } from './connection.ts'
import { ApiClosed, ConnectionLost, SessionClosed, texts, VtsRefusal } from './errors.ts'
import type { Installation } from './installation.ts'
import { isRefused, signIn } from './permission.ts'
import { otherPort, ownPort } from './plugin-port.ts'
import type { AnswerOf, DataOf, RequestType } from './requests.ts'

export interface ReconnectingConnectionListener {
  /** Called after each sign-in. VTube Studio has forgotten the event subscriptions of earlier connections. */
  connected(): void
  lost(): void
  event(name: string, data: UnknownRecord): void
}

type State =
  | { readonly kind: 'connecting' | 'away' | 'asking' | 'refused' }
  | { readonly kind: 'connected'; readonly connection: Connection }

const minPauseMs = 250
const maxPauseMs = 2000
/** Timeouts for a sign-in. Each retry on a new connection doubles the time, since VTube Studio may be busy. */
const minSignInMs = 1000
const maxSignInMs = 30_000
/** Requests wait this long for the user's answer to VTube Studio's question before they fail. */
const quickAnswerMs = 500

/** Connects to VTube Studio and signs in, again and again after each loss, until `close`. */
export class ReconnectingConnection {
  readonly #installation: Installation | null
  readonly #listener: ReconnectingConnectionListener
  readonly #log: (text: string) => void
  readonly #watchers = new Set<() => void>()
  #state: State = { kind: 'connecting' }
  /** Set before the sign-in, so that `close` can end it. */
  #openConnection: Connection | undefined
  #isNeeded = false
  #closed = false
  #loggedState = ''
  #hasAsked = false
  /** True when the last attempt found VTube Studio's API switched off. */
  #isApiClosed = false
  #endPause = () => {}

  constructor(
    installation: Installation | null,
    listener: ReconnectingConnectionListener,
    log: (text: string) => void,
  ) {
    this.#installation = installation
    this.#listener = listener
    this.#log = log
    void this.#stayConnected()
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

  /** The port that VTube Studio listens on; 0 without a connection. */
  get port(): number {
    return this.#connection?.port ?? 0
  }

  /** `connected`, or why a request would fail now. */
  get state(): State['kind'] {
    return this.#state.kind
  }

  /** True once VTube Studio has asked its user to let the launcher in. */
  get hasAsked(): boolean {
    return this.#hasAsked
  }

  /**
   * Waits for the current attempt to connect, or starts one. Throws when it fails, or when the user has not let the
   * launcher in.
   */
  async reach(milliseconds: number): Promise<Connection> {
    const deadline = Date.now() + milliseconds
    if (this.#state.kind === 'away' && !this.#closed) {
      this.#connectSoon()
      await this.#nextChange(milliseconds)
    }
    while (this.#state.kind === 'connecting' && !this.#closed && Date.now() < deadline) {
      await this.#nextChange(deadline - Date.now())
    }
    if (this.#state.kind === 'asking') await this.#nextChange(Math.min(quickAnswerMs, deadline - Date.now()))
    if (this.#connection) return this.#connection
    if (this.#state.kind === 'asking') throw new ActionFailure(texts.permissionAsked)
    if (this.#state.kind === 'refused') throw new ActionFailure(texts.permissionRefused)
    throw new (this.#isApiClosed ? ApiClosed : ConnectionLost)('VTube Studio cannot be reached')
  }

  async waitUntilConnected(milliseconds: number): Promise<boolean> {
    const deadline = Date.now() + milliseconds
    while (!this.#connection && !this.#closed && Date.now() < deadline) {
      this.#connectSoon()
      await this.#nextChange(deadline - Date.now())
    }
    return this.#connection !== null
  }

  close(): void {
    this.#closed = true
    this.#openConnection?.close()
    this.#endPause()
    for (const notify of [...this.#watchers]) notify()
  }

  #connectSoon(): void {
    this.#isNeeded = true
    this.#endPause()
  }

  get #connection(): Connection | null {
    return this.#state.kind === 'connected' ? this.#state.connection : null
  }

  async #stayConnected(): Promise<void> {
    let signInMs = minSignInMs
    for (let failures = 0; !this.#closed; failures += 1) {
      this.#isNeeded = false
      this.#enter({ kind: 'connecting' })
      const lost = Promise.withResolvers<void>()
      const connection = await this.#connect(failures, signInMs, lost.resolve)
      signInMs = connection === 'silent' ? Math.min(signInMs * 2, maxSignInMs) : minSignInMs
      if (connection === 'silent') continue
      if (connection) {
        failures = 0
        this.#enter({ kind: 'connected', connection })
        this.#listener.connected()
        await lost.promise
        this.#enter({ kind: 'away' })
        this.#listener.lost()
      }
      await this.#pause(Math.min(minPauseMs * 2 ** failures, maxPauseMs))
    }
  }

  async #findPort(failures: number): Promise<number> {
    const other = failures % 8 === 7 && this.#installation ? await otherPort(this.#installation) : null
    return other ?? ownPort(this.#installation)
  }

  /**
   * Null when VTube Studio can't be reached or refuses the launcher; `#state` then says which. `silent`: VTube Studio
   * accepted the connection but didn't answer.
   */
  async #connect(failures: number, signInMs: number, lost: () => void): Promise<Connection | 'silent' | null> {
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
        this.#openConnection = connection
        this.#isApiClosed = false
        if (this.#closed) connection.close()
        if (await signIn(connection, folder, signInMs, () => this.#enter({ kind: 'asking' }))) return connection
      }
      this.#enter({ kind: 'refused' })
    } catch (error) {
      if (error instanceof ConnectionLost && this.#openConnection?.isOpen) {
        this.#openConnection.close()
        return 'silent'
      }
      this.#isApiClosed = error instanceof ApiClosed || (error instanceof VtsRefusal && error.errorID === switchedOff)
      this.#enter({ kind: 'away' })
      if (!(error instanceof ConnectionLost)) this.#log(`VTube Studio does not let us in: ${errorText(error)}`)
    }
    this.#openConnection?.close()
    return null
  }

  #enter(state: State): void {
    if (state.kind === this.#state.kind) return
    this.#state = state
    if (state.kind === 'asking') this.#hasAsked = true
    if (!this.#closed && state.kind !== 'connecting' && state.kind !== this.#loggedState) {
      this.#loggedState = state.kind
      this.#log(`VTube Studio: ${state.kind}`)
    }
    for (const notify of [...this.#watchers]) notify()
  }

  /** Waits for the next change of state, at most for the given time. */
  #nextChange(milliseconds: number): Promise<void> {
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

  /** Waits before the next attempt. `#endPause` ends the wait early, but not before `minPauseMs`. */
  #pause(milliseconds: number): Promise<void> {
    const started = Date.now()
    return new Promise(resolve => {
      let timer = setTimeout(resolve, milliseconds)
      this.#endPause = () => {
        clearTimeout(timer)
        timer = setTimeout(resolve, this.#closed ? 0 : Math.max(started + minPauseMs - Date.now(), 0))
      }
      if (this.#isNeeded || this.#closed) this.#endPause()
    })
  }
}

/** Errors after which the next connection must sign in again: the API is off, not signed in, permission withdrawn. */
const signedOut = new Set([1, 8, 50])
const notSignedIn = 8
const switchedOff = 1
