/*
 * Lets one process steer a simulator that runs in another. `callControl` sends a call as JSON to
 * the port from `serveControl`, which runs the method on the chosen target and sends back its
 * result or an error text. Each side ends its half of the connection to mark where its text stops,
 * so a connection carries one call. `Control` holds methods for such calls, and its changes to
 * settings and faults are also passed to `changeSimulatorFile`.
 */
import { connect, createServer, type Socket } from 'node:net'
import type { Faults } from './faults.ts'
import { changeSimulatorFile, type NamedFault, type Settings } from './settings.ts'
import type { Studio, StudioState } from './studio.ts'

interface ControlParts {
  readonly root: string
  readonly studio: Studio
  readonly settings: Settings
  readonly faults: Faults
  readonly quit: () => void
}

/** Functions for tests that the plugin API doesn't have. */
export class Control {
  readonly #parts: ControlParts

  constructor(parts: ControlParts) {
    this.#parts = parts
  }

  state(): StudioState {
    return this.#parts.studio.state()
  }

  configure(settings: Partial<Settings>): void {
    // Changes the settings object in place, so that other parts holding the same object see the
    // new values the next time they read them.
    Object.assign(this.#parts.settings, settings)
    changeSimulatorFile(this.#parts.root, { settings: this.#parts.settings })
  }

  addFault(fault: NamedFault): void {
    this.#parts.faults.add(fault)
    this.#keepFaults()
  }

  clearFaults(): void {
    this.#parts.faults.clear()
    this.#keepFaults()
  }

  beSilent(milliseconds: number): void {
    this.#parts.studio.api.beSilent(milliseconds)
  }

  quit(): void {
    this.#parts.quit()
  }

  /**
   * Runs after each change by `addFault` or `clearFaults`, and hands over just the faults listed
   * in `permanent`.
   */
  #keepFaults(): void {
    changeSimulatorFile(this.#parts.root, { faults: this.#parts.faults.permanent })
  }
}

/** The methods of a class as another process calls them. */
export type Remote<Methods> = {
  /**
   * `Awaited` unwraps a method that is already async, so its result isn't a promise within a
   * promise. Members that aren't functions become `never`.
   */
  readonly [Name in keyof Methods]: Methods[Name] extends (...given: infer Given) => infer Result
    ? (...given: Given) => Promise<Awaited<Result>>
    : never
}

interface Call {
  readonly target: 'control' | 'user'
  readonly method: string
  readonly given: readonly unknown[]
}

type Answer = { readonly result: unknown } | { readonly error: string }

/** Serves calls of other processes, one per connection. Returns the port. */
export function serveControl(targets: Record<Call['target'], object>): Promise<number> {
  // The caller ends its side right after the call. Without `allowHalfOpen`, the server's side
  // would then end by itself, before the answer is written.
  const server = createServer({ allowHalfOpen: true }, socket => {
    const answer = readAll(socket).then(call => runCall(targets, call))
    answer.then(content => socket.end(JSON.stringify(content))).catch(() => socket.destroy())
  })
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    // Port 0 lets the system choose a free port, which is why the real one is read from
    // `address()`.
    server.listen(0, '127.0.0.1', () => {
      const address = server.address()
      resolve(typeof address === 'object' && address ? address.port : 0)
    })
  })
}

async function runCall(targets: Record<Call['target'], object>, text: string): Promise<Answer> {
  try {
    const { target, method, given } = JSON.parse(text) as Call
    const called = targets[target] as Record<string, (...given: readonly unknown[]) => unknown>
    // Called as a member of the target, so that `this` is right for its private fields. The
    // undefined result of a void method is dropped by JSON, and `callControl` returns undefined
    // again.
    return { result: await called[method]?.(...given) }
  } catch (error) {
    // Only the message crosses to the other process. `callControl` throws it as a plain `Error`,
    // so the original class and its other members are lost.
    return { error: error instanceof Error ? error.message : String(error) }
  }
}

export async function callControl(port: number, call: Call): Promise<unknown> {
  const socket = connect(port, '127.0.0.1')
  socket.end(JSON.stringify(call))
  const answer = JSON.parse(await readAll(socket)) as Answer
  if ('error' in answer) throw new Error(answer.error)
  return answer.result
}

/** Reads all text that the caller sends. The connection stays open for the answer. */
function readAll(socket: Socket): Promise<string> {
  return new Promise((resolve, reject) => {
    let text = ''
    socket.setEncoding('utf8').on('data', part => {
      text += part
    })
    socket.on('end', () => resolve(text)).on('error', reject)
  })
}

/** Waits until a process ends, by a connection that the system closes then. */
export function untilProcessEnds(port: number): Promise<void> {
  return new Promise(resolve => {
    const socket = connect(port, '127.0.0.1')
    // An error without a listener would be thrown. `close` follows an error too, so the promise
    // also resolves when the process has already ended.
    socket.on('error', () => {})
    socket.on('close', () => resolve())
    // Discards incoming data. A socket that nobody reads wouldn't reach its end, and `close` could
    // fail to come.
    socket.resume()
  })
}
