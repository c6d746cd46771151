/*
 * Runs the WebSocket server for plugins and turns each incoming text into an answer. `readMessage`
 * checks the envelope, `#serve` writes the journal and applies silence and faults, and `#handle`
 * finds and runs the handler. Messages are not queued: each has its own `#serve`, so answers can
 * overtake one another. `#silence` is one promise that requests, answers and events wait for, and
 * `#port` is 0 while closed. Nothing listens until `followConfig` has opened the port.
 */
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import type { Faults } from './faults.ts'
import type { Journal } from './journal.ts'
import { newID } from './model-file.ts'
import type { ProgramConfig } from './program-config.ts'
import { ApiError, type RequestTable, type Session } from './request.ts'
import type { Fault, Settings } from './settings.ts'
import type { SignIn } from './sign-in.ts'
import { type Connection, type ConnectionListener, WebSocketServer } from './websocket-server.ts'

const API = { apiName: 'VTubeStudioPublicAPI', apiVersion: '1.0' }
/**
 * `#handle` skips the sign-in check for these, since a plugin needs them before it is signed in.
 */
const withoutSignIn = ['APIStateRequest', 'AuthenticationTokenRequest', 'AuthenticationRequest']

interface PluginApiParts {
  readonly settings: Settings
  readonly config: ProgramConfig
  readonly journal: Journal
  readonly faults: Faults
  readonly signIn: SignIn
  readonly requests: RequestTable
  readonly onSessionEnd: (session: Session) => void
}

/** Serves the plugin API: accepts connections, checks requests, and sends answers and events. */
export class PluginApi {
  readonly #parts: PluginApiParts
  readonly #server = new WebSocketServer(connection => this.#accept(connection))
  readonly #sessions = new Set<Session>()
  /**
   * Answers so far for each request type; whether the count is odd or even decides the next delay.
   */
  readonly #answers = new Map<string, number>()
  #sessionCount = 0
  #port = 0
  #silence = Promise.resolve()

  constructor(parts: PluginApiParts) {
    this.#parts = parts
  }

  /** The open port; 0 while the API is closed. */
  get port(): number {
    return this.#port
  }

  /** The port in the settings, which the broadcast names even while the API is off. */
  get configuredPort(): number {
    // An open port can be higher than the one in the settings, so it takes precedence.
    return this.#port || this.#parts.config.apiPort
  }

  get sessions(): readonly Session[] {
    // A copy, so callers can loop over it while sessions come and go.
    return [...this.#sessions]
  }

  /** Opens or closes the port as the settings say. */
  async followConfig(): Promise<void> {
    const { config, settings } = this.#parts
    // With `error 1` the port stays open although the API is off, and `#handle` refuses each
    // request with that error.
    if (config.apiOn || settings.switchedOffApi === 'error 1') await this.#open()
    else await this.close()
  }

  async close(): Promise<void> {
    if (!this.#port) return
    // Reset before the wait, so a second call during closing returns at once.
    this.#port = 0
    await this.#server.close()
  }

  /** Opens the port of the settings, or the next free one. */
  async #open(): Promise<void> {
    // Does nothing if a port is already open. If 8001 is taken, it tries 8002, and so on.
    for (let port = this.#parts.config.apiPort; this.#port === 0; port++) {
      try {
        await this.#server.open(port, this.#parts.settings.breaksCompression)
        this.#port = port
      } catch (error) {
        // Other errors have to end the loop, because a higher port number would not cure them.
        if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
      }
    }
  }

  /** Delays all requests, answers and events by this time. */
  beSilent(milliseconds: number): void {
    // Waits for the longer of the two, not their sum: 500 ms requested 200 ms into a silence of
    // 1000 ms adds nothing.
    this.#silence = Promise.all([this.#silence, delay(milliseconds)]).then(() => {})
  }

  /** Sends an event. Its delay lies between the two delays of answers. */
  async sendEvent(session: Session, event: string, data: UnknownRecord): Promise<void> {
    // Answers wait `answerDelay` plus 0 or 2 ms, so an event can arrive before or after an answer.
    await delay(this.#parts.settings.answerDelay + 1)
    await this.#silence
    session.send(event, newID(), data)
  }

  #accept(connection: Connection): ConnectionListener {
    // The count never falls, so an ID is not used twice in one process; the process ID in front
    // tells runs apart.
    this.#sessionCount += 1
    const session: Session = {
      id: `${process.pid}.${this.#sessionCount}`,
      plugin: null,
      subscriptions: new Map(),
      send: (messageType, requestID, data) =>
        connection.send(JSON.stringify({ ...API, timestamp: Date.now(), messageType, requestID, data })),
    }
    this.#sessions.add(session)
    return {
      message: text => void this.#serve(readMessage(text), session, connection),
      closed: () => {
        this.#sessions.delete(session)
        this.#parts.onSessionEnd(session)
      },
    }
  }

  async #serve(message: Message, session: Session, connection: Connection): Promise<void> {
    const { type, requestID, data } = message
    const plugin = session.plugin?.name ?? ''
    // Written before silence and faults, so that requests which never get an answer are recorded
    // too.
    this.#parts.journal.write({ kind: 'request', session: session.id, plugin, requestID, type, data })
    await this.#silence
    const fault = this.#parts.faults.take(type, data) ?? {}
    if (fault.delay) await delay(fault.delay)

    // A fault that replaces the answer also prevents the work unless it says otherwise: `{ answer:
    // 206 }` does nothing, `{ answerLate: 1000 }` is carried out.
    const isCarriedOut = fault.carriedOut ?? fault.answer === undefined
    const answer = isCarriedOut ? await this.#handle(message, session) : {}
    // These exits come after `#handle`, so a request can take effect without the plugin hearing of
    // it.
    if (fault.answer === 'drop the connection') return connection.drop()
    if (fault.answer === 'close the port') return this.#closeFor(fault.portClosedFor ?? 1000)
    if (fault.answer === 'none') return
    await delay(this.#answerTime(type) + (fault.answerLate ?? 0))
    // A silence may have begun while the request was being handled, so it is awaited a second
    // time.
    await this.#silence
    // The number from a fault wins even over the result of a request that was carried out.
    const error = typeof fault.answer === 'number' ? new ApiError(fault.answer, 'As the test wishes.') : answer
    if (error instanceof ApiError) {
      session.send('APIError', requestID, { errorID: error.errorID, message: error.message })
    } else {
      session.send(type.replace(/Request$/, 'Response'), requestID, withoutMembers(answer, fault))
    }
  }

  /**
   * Returns refusals instead of throwing them. The order of the checks decides which error a
   * plugin sees when several apply: API off, envelope, unknown type, sign-in, then the handler's
   * own.
   */
  async #handle({ problem, type, data }: Message, session: Session): Promise<object> {
    const { config, signIn, requests, journal } = this.#parts
    try {
      if (!config.apiOn) throw new ApiError(1, 'API access is switched off.')
      if (problem) throw problem
      // Without the own-member check, a type such as `toString` would find an inherited function.
      const handler = Object.hasOwn(requests, type) ? requests[type] : undefined
      if (!handler) throw new ApiError(7, `The request type "${type}" is unknown.`)
      if (!withoutSignIn.includes(type)) signIn.check(session)
      // The `await` keeps the rejection of an asynchronous handler inside this `try`.
      return await handler(data, session)
    } catch (error) {
      if (error instanceof ApiError) return error
      journal.write({ kind: 'crash', error: String(error instanceof Error ? error.stack : error) })
      return new ApiError(0, 'Internal error.')
    }
  }

  #answerTime(type: string): number {
    const count = this.#answers.get(type) ?? 0
    this.#answers.set(type, count + 1)
    // With an `answerDelay` of 10, answers of one type wait 10, 12, 10, 12 ms and so on.
    return this.#parts.settings.answerDelay + (count % 2) * 2
  }

  async #closeFor(milliseconds: number): Promise<void> {
    await this.close()
    await delay(milliseconds)
    // Follows the settings as they are by then, so the port stays closed if the API was switched
    // off meanwhile.
    await this.followConfig()
  }
}

interface Message {
  readonly requestID: string
  readonly type: string
  readonly data: UnknownRecord
  /**
   * Kept rather than thrown, so that even a faulty message reaches the journal and gets an answer.
   */
  readonly problem: ApiError | null
}

function readMessage(text: string): Message {
  const message = parseRecord(text)
  const { requestID, messageType, data } = message ?? {}
  // A missing or null ID is no error; the answer then carries a new one. Text of 65 characters
  // gives error 5.
  const hasID = requestID !== undefined && requestID !== null
  const isSoundID = typeof requestID === 'string' && /^[\x20-\x7e]{1,64}$/.test(requestID)
  const type = typeof messageType === 'string' ? messageType : ''
  const problem = () => {
    if (!message) return new ApiError(2, 'The message is not valid JSON.')
    if (message.apiName !== API.apiName) return new ApiError(3, 'The API name is wrong.')
    if (message.apiVersion !== API.apiVersion) return new ApiError(4, 'The API version is wrong.')
    if (hasID && !isSoundID) return new ApiError(5, 'The request ID has to have 1 to 64 ASCII characters.')
    if (!type) return new ApiError(6, 'The message type is missing.')
    // Missing or null `data` counts as empty.
    return isRecord(data ?? {}) ? null : new ApiError(2, 'The value of data has the wrong type.')
  }
  // After an unsound ID the answer carries a new one, not the one sent.
  return { requestID: isSoundID ? requestID : newID(), type, data: isRecord(data) ? data : {}, problem: problem() }
}

function parseRecord(text: string): UnknownRecord | null {
  try {
    const value: unknown = JSON.parse(text)
    // Valid JSON that is no record, such as `5`, is treated like broken JSON.
    return isRecord(value) ? value : null
  } catch {
    return null
  }
}

function withoutMembers(answer: object, { missingMembers }: Fault): object {
  if (!missingMembers) return answer
  // The replacer runs at each level, so a named member also disappears from nested objects.
  const known = (name: string, value: unknown) => (missingMembers.includes(name) ? undefined : value)
  return JSON.parse(JSON.stringify(answer, known)) as object
}
