import { withTimeLimit } from '../../shared/async/time-limit.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { ConnectionLost, VtsRefusal } from './errors.ts'
import type { Installation } from './installation.ts'
import { ReconnectingConnection } from './reconnecting-connection.ts'
import { type AnswerOf, type DataOf, type EventName, eventNames, type RequestType, type VtsEvents } from './requests.ts'

/** A signed-in connection to VTube Studio that reconnects by itself. */
export interface Session {
  /**
   * Sends a request once and returns its answer. Throws `VtsRefusal` when VTube Studio answers with an error, and
   * `ConnectionLost` when no answer comes in time. VTube Studio may have carried out the request even then.
   */
  request<Type extends RequestType>(type: Type, ...rest: RequestArguments<Type>): Promise<AnswerOf<Type>>
  /** Returns a cached value. Reads it again after one of its events, a lost connection or `forget`. */
  readCached<Value>(cachedValue: CachedValue<Value>): Promise<Value>
  forget(...cachedValues: readonly CachedValue<unknown>[]): void
  /** Listens to an event. Returns a function that stops listening. */
  on<Name extends EventName>(name: Name, listener: (event: VtsEvents[Name]) => void): () => void
  /**
   * Returns the first event that fits, or null after the given time. Call it before the request that causes the event.
   */
  waitFor<Name extends EventName>(
    name: Name,
    fits: (event: VtsEvents[Name]) => boolean,
    milliseconds: number,
  ): Promise<VtsEvents[Name] | null>
  /** Waits until the launcher is connected and signed in. False after the given time. */
  connected(milliseconds: number): Promise<boolean>
  /** The port that VTube Studio listens on; 0 without a connection. */
  readonly port: number
  /** True for up to 10 s after a model was unloaded: another one is probably loading. */
  readonly isBetweenModels: boolean
}

/**
 * The data, and the timeout in milliseconds: 10 s by default. In an action, no request takes longer than the action
 * may.
 */
export type RequestArguments<Type extends RequestType> =
  undefined extends DataOf<Type>
    ? [data?: undefined, milliseconds?: number]
    : [data: DataOf<Type>, milliseconds?: number]

/**
 * A value from VTube Studio that stays valid until one of the events. Make one constant for each: it is the key in the
 * cache.
 */
export interface CachedValue<Value> {
  readonly staleAfter: readonly EventName[]
  read(session: Session): Promise<Value>
}

/**
 * Opens a session for one command, and closes it at the end. Don't tint art meshes with it: VTube Studio removes the
 * tint when the session closes.
 */
export async function withOneShotSession<Result>(
  installation: Installation,
  log: (text: string) => void,
  use: (session: Session) => Promise<Result>,
): Promise<Result> {
  const session = new LiveSession(installation, log)
  try {
    return await use(session)
  } finally {
    session.close()
  }
}

type Listener = (event: VtsEvents[EventName]) => void

const defaultTimeoutMs = 10_000

export class LiveSession implements Session {
  readonly #connection: ReconnectingConnection
  readonly #listeners = new Map<string, Set<Listener>>()
  readonly #cache = new Map<CachedValue<unknown>, Promise<unknown>>()
  /** Events that VTube Studio has confirmed to send on this connection. */
  readonly #subscribed = new Set<EventName>()
  readonly #connectListeners = new Set<() => void>()
  readonly #lossListeners = new Set<() => void>()
  #modelLeftAt = Number.NEGATIVE_INFINITY
  /** The current model, according to VTube Studio's last message. */
  #modelID = ''

  constructor(installation: Installation | null, log: (text: string) => void) {
    const connected = () => {
      this.#cache.clear()
      for (const name of eventNames) void this.#subscribe(name, log)
      for (const listener of this.#connectListeners) listener()
    }
    const lost = () => {
      this.#subscribed.clear()
      this.#cache.clear()
      for (const listener of this.#lossListeners) listener()
    }
    this.#connection = new ReconnectingConnection(installation, { connected, lost, event: this.#handleEvent }, log)
    this.on('ModelLoadedEvent', ({ modelLoaded, modelID }) => {
      this.#modelLeftAt = modelLoaded ? Number.NEGATIVE_INFINITY : Date.now()
      this.#modelID = modelLoaded ? modelID : ''
    })
  }

  /**
   * Calls `listener` after each sign-in. VTube Studio has then forgotten all subscriptions and tints of earlier
   * connections.
   */
  onConnected(listener: () => void): void {
    this.#connectListeners.add(listener)
  }

  /** Calls `listener` when VTube Studio closes or the connection breaks, but not on `close`. */
  onLost(listener: () => void): void {
    this.#lossListeners.add(listener)
  }

  get port(): number {
    return this.#connection.port
  }

  get isBetweenModels(): boolean {
    return Date.now() - this.#modelLeftAt < 10_000
  }

  async request<Type extends RequestType>(type: Type, ...rest: RequestArguments<Type>): Promise<AnswerOf<Type>> {
    const [data, milliseconds = defaultTimeoutMs] = rest as [DataOf<Type>, number?]
    const answer = await this.#connection.request(type, data, milliseconds)
    if (type === 'CurrentModelRequest') this.#noteModel(answer as AnswerOf<'CurrentModelRequest'>)
    return answer
  }

  /** Clears the cache when the answer shows a new model: its event may come later than the answer. */
  #noteModel({ modelID }: AnswerOf<'CurrentModelRequest'>): void {
    if (modelID !== this.#modelID) this.#makeStale('ModelLoadedEvent')
    this.#modelID = modelID
  }

  readCached<Value>(cachedValue: CachedValue<Value>): Promise<Value> {
    const known = this.#cache.get(cachedValue)
    if (known) return known as Promise<Value>
    const value = cachedValue.read(this)
    if (!cachedValue.staleAfter.every(name => this.#subscribed.has(name))) return value
    this.#cache.set(cachedValue, value)
    value.catch(() => {
      if (this.#cache.get(cachedValue) === value) this.#cache.delete(cachedValue)
    })
    return value
  }

  forget(...cachedValues: readonly CachedValue<unknown>[]): void {
    for (const cachedValue of cachedValues) this.#cache.delete(cachedValue)
  }

  on<Name extends EventName>(name: Name, listener: (event: VtsEvents[Name]) => void): () => void {
    const listeners = this.#listeners.get(name) ?? new Set()
    this.#listeners.set(name, listeners.add(listener as Listener))
    return () => listeners.delete(listener as Listener)
  }

  waitFor<Name extends EventName>(
    name: Name,
    fits: (event: VtsEvents[Name]) => boolean,
    milliseconds: number,
  ): Promise<VtsEvents[Name] | null> {
    return new Promise(resolve => {
      const finish = (event: VtsEvents[Name] | null) => {
        stop()
        clearTimeout(timer)
        resolve(event)
      }
      const timer = setTimeout(() => finish(null), milliseconds)
      const stop = this.on(name, event => {
        if (fits(event)) finish(event)
      })
    })
  }

  connected(milliseconds: number): Promise<boolean> {
    return this.#connection.waitUntilConnected(milliseconds)
  }

  /** `connected`, or why VTube Studio can't be reached now. */
  get state(): ReconnectingConnection['state'] {
    return this.#connection.state
  }

  get hasAsked(): boolean {
    return this.#connection.hasAsked
  }

  close(): void {
    this.#lossListeners.clear()
    this.#connection.close()
  }

  #makeStale(event: string): void {
    for (const cachedValue of this.#cache.keys()) {
      if (cachedValue.staleAfter.some(name => name === event)) this.#cache.delete(cachedValue)
    }
  }

  #handleEvent = (name: string, data: UnknownRecord): void => {
    this.#makeStale(name)
    for (const listener of [...(this.#listeners.get(name) ?? [])]) listener(data as unknown as VtsEvents[EventName])
  }

  /**
   * Subscribes to an event. Older versions of VTube Studio don't have every event; values that depend on a missing one
   * are never cached.
   */
  async #subscribe(eventName: EventName, log: (text: string) => void): Promise<void> {
    try {
      await this.#connection.request('EventSubscriptionRequest', { eventName, subscribe: true, config: {} }, 60_000)
      this.#subscribed.add(eventName)
    } catch (error) {
      if (error instanceof VtsRefusal) log(`No ${eventName}: ${errorText(error)}`)
    }
  }
}

/** Returns the session for an action: no request or wait takes longer than the action's remaining time. */
export function withinBudget(session: Session, remaining: () => number): Session {
  return {
    request: async (type, ...rest) => {
      const [data, milliseconds = Number.POSITIVE_INFINITY] = rest as [DataOf<typeof type>, number?]
      const limit = Math.min(milliseconds, remaining())
      if (limit <= 0) throw new ConnectionLost('The time for this action is up')
      return session.request(type, ...([data, limit] as unknown as RequestArguments<typeof type>))
    },
    readCached: cachedValue => {
      const error = () => new ConnectionLost('VTube Studio has not answered in time')
      return withTimeLimit(session.readCached(cachedValue), { milliseconds: remaining(), error })
    },
    forget: (...cachedValues) => session.forget(...cachedValues),
    on: (name, listener) => session.on(name, listener),
    waitFor: (name, fits, milliseconds) => session.waitFor(name, fits, Math.min(milliseconds, remaining())),
    connected: milliseconds => session.connected(Math.min(milliseconds, remaining())),
    get port() {
      return session.port
    },
    get isBetweenModels() {
      return session.isBetweenModels
    },
  }
}
