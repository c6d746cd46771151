import { withTimeLimit } from '../../shared/async/time-limit.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { ConnectionLost, VtsRefusal } from './errors.ts'
import type { Installation } from './installation.ts'
import { LastingConnection } from './lasting-connection.ts'
import { type AnswerOf, type DataOf, type EventName, eventNames, type RequestType, type VtsEvents } from './requests.ts'

/** A signed-in conversation with VTube Studio that restores itself when VTube Studio goes away and comes back. */
export interface Session {
  /**
   * Sends one request and gives its answer. It is sent once: a lost answer is never followed by a second try.
   * Throws `VtsRefusal` when VTube Studio answers with an error, `ConnectionLost` when no answer comes in time.
   */
  request<Type extends RequestType>(type: Type, ...rest: RequestArguments<Type>): Promise<AnswerOf<Type>>
  /** Gives what a memory holds, or reads it when an event, a lost connection or `forget` has made it stale. */
  recall<Value>(memory: Memory<Value>): Promise<Value>
  forget(...memories: readonly Memory<unknown>[]): void
  /** Gives the function that ends the listening. */
  on<Name extends EventName>(name: Name, listener: (event: VtsEvents[Name]) => void): () => void
  /** The first event that fits, or null when the time is up. Ask before the request that causes the event. */
  waitFor<Name extends EventName>(
    name: Name,
    fits: (event: VtsEvents[Name]) => boolean,
    milliseconds: number,
  ): Promise<VtsEvents[Name] | null>
  /** Waits until VTube Studio answers and has let us in; false when the time is up. */
  connected(milliseconds: number): Promise<boolean>
  /** By which the program at the other end can be found; 0 while there is none. */
  readonly port: number
  /** True between the end of one model and the arrival of the next, when a load is probably under way. */
  readonly isBetweenModels: boolean
}

/** `undefined` stands for no data; the limit in milliseconds is 10 s when left out, and never more than an action has left. */
export type RequestArguments<Type extends RequestType> =
  undefined extends DataOf<Type>
    ? [data?: undefined, milliseconds?: number]
    : [data: DataOf<Type>, milliseconds?: number]

/** Something read from VTube Studio that stays true until one of the events arrives. Make one constant for each. */
export interface Memory<Value> {
  readonly staleAfter: readonly EventName[]
  read(session: Session): Promise<Value>
}

/** For one-shot commands: opens a session of its own, and closes it whatever happens. It must never tint. */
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

const usualLimit = 10_000

export class LiveSession implements Session {
  readonly #line: LastingConnection
  readonly #listeners = new Map<string, Set<Listener>>()
  readonly #memories = new Map<Memory<unknown>, Promise<unknown>>()
  /** Events that VTube Studio has promised to send on this connection. */
  readonly #subscribed = new Set<EventName>()
  readonly #arrivals = new Set<() => void>()
  readonly #losses = new Set<() => void>()
  #modelLeftAt = Number.NEGATIVE_INFINITY
  /** As VTube Studio has told it last. */
  #modelID = ''

  constructor(installation: Installation | null, log: (text: string) => void) {
    const connected = () => {
      this.#memories.clear()
      for (const name of eventNames) void this.#subscribe(name, log)
      for (const listener of this.#arrivals) listener()
    }
    const lost = () => {
      this.#subscribed.clear()
      this.#memories.clear()
      for (const listener of this.#losses) listener()
    }
    this.#line = new LastingConnection(installation, { connected, lost, event: this.#hear }, log)
    this.on('ModelLoadedEvent', ({ modelLoaded, modelID }) => {
      this.#modelLeftAt = modelLoaded ? Number.NEGATIVE_INFINITY : Date.now()
      this.#modelID = modelLoaded ? modelID : ''
    })
  }

  /** Each time VTube Studio has let us in, having forgotten all that an earlier connection asked for. */
  onConnected(listener: () => void): void {
    this.#arrivals.add(listener)
  }

  /** Each time VTube Studio has gone away. The end of the session is no loss. */
  onLost(listener: () => void): void {
    this.#losses.add(listener)
  }

  get port(): number {
    return this.#line.port
  }

  get isBetweenModels(): boolean {
    return Date.now() - this.#modelLeftAt < 10_000
  }

  async request<Type extends RequestType>(type: Type, ...rest: RequestArguments<Type>): Promise<AnswerOf<Type>> {
    const [data, milliseconds = usualLimit] = rest as [DataOf<Type>, number?]
    const answer = await this.#line.request(type, data, milliseconds)
    if (type === 'CurrentModelRequest') this.#meet(answer as AnswerOf<'CurrentModelRequest'>)
    return answer
  }

  /** The event that tells of a new model may come after the answer that shows it. */
  #meet({ modelID }: AnswerOf<'CurrentModelRequest'>): void {
    if (modelID !== this.#modelID) this.#makeStale('ModelLoadedEvent')
    this.#modelID = modelID
  }

  recall<Value>(memory: Memory<Value>): Promise<Value> {
    const held = this.#memories.get(memory)
    if (held) return held as Promise<Value>
    const value = memory.read(this)
    if (!memory.staleAfter.every(name => this.#subscribed.has(name))) return value
    this.#memories.set(memory, value)
    value.catch(() => {
      if (this.#memories.get(memory) === value) this.#memories.delete(memory)
    })
    return value
  }

  forget(...memories: readonly Memory<unknown>[]): void {
    for (const memory of memories) this.#memories.delete(memory)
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
    return this.#line.waitUntilConnected(milliseconds)
  }

  /** Why VTube Studio cannot be asked now, or `connected`. */
  get state(): LastingConnection['state'] {
    return this.#line.state
  }

  get hasAsked(): boolean {
    return this.#line.hasAsked
  }

  close(): void {
    this.#losses.clear()
    this.#line.close()
  }

  #makeStale(event: string): void {
    for (const memory of this.#memories.keys()) {
      if (memory.staleAfter.some(name => name === event)) this.#memories.delete(memory)
    }
  }

  #hear = (name: string, data: UnknownRecord): void => {
    this.#makeStale(name)
    for (const listener of [...(this.#listeners.get(name) ?? [])]) listener(data as unknown as VtsEvents[EventName])
  }

  /** An older VTube Studio does not know every event; what depends on it is then read each time. */
  async #subscribe(eventName: EventName, log: (text: string) => void): Promise<void> {
    try {
      await this.#line.request('EventSubscriptionRequest', { eventName, subscribe: true, config: {} }, 60_000)
      this.#subscribed.add(eventName)
    } catch (error) {
      if (error instanceof VtsRefusal) log(`No ${eventName}: ${errorText(error)}`)
    }
  }
}

/** The session as one action sees it: nothing lasts longer than what the action has left. */
export function withinBudget(session: Session, remaining: () => number): Session {
  return {
    request: async (type, ...rest) => {
      const [data, milliseconds = Number.POSITIVE_INFINITY] = rest as [DataOf<typeof type>, number?]
      const limit = Math.min(milliseconds, remaining())
      if (limit <= 0) throw new ConnectionLost('The time for this action is up')
      return session.request(type, ...([data, limit] as unknown as RequestArguments<typeof type>))
    },
    recall: memory => {
      const error = () => new ConnectionLost('VTube Studio has not answered in time')
      return withTimeLimit(session.recall(memory), { milliseconds: remaining(), error })
    },
    forget: (...memories) => session.forget(...memories),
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
