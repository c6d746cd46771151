import type { ChildProcess } from 'node:child_process'
import type { Readable } from 'node:stream'
import { endMarks, type ShortCall, shortCommands } from '../../shared/backend-calls.ts'
import { needsOf } from '../../shared/backend-commands.ts'
import { jsonLine } from './backend-lines.ts'
import {
  type BackendCall,
  type BackendRun,
  backendCommandLine,
  endChild,
  endWithLauncher,
  exitCodeOf,
  runBackendProcess,
  spawnBackend,
  unlessAborted,
} from './backend-process.ts'
import { CONFIG, state } from './shared.ts'

/** In milliseconds. */
const longestStart = 2000
/** About as long as a process takes to start. A command that runs longer waits for something. */
const longestTurn = 150
const longestRest = 60_000

let lasting: LastingBackend | null = null

/** Runs a command in the process that stays or in one of its own. Ends as `runBackendProcess` does. */
export async function runBackendCommand(call: BackendCall, run: BackendRun): Promise<number | null> {
  const isEnding = state.isUpdating || state.isQuitting
  if (needsOf(call.action).isShort && CONFIG.isOwnBackend && !isEnding) {
    lasting ??= new LastingBackend()
    const exitCode = await lasting.run(call, run)
    if (exitCode !== undefined) return exitCode
    // Keeps what it has begun to write from running into the next answer
    run.onOutput(Buffer.from('\n'))
  }
  return runBackendProcess(call, run)
}

/** For whoever replaces or removes the program files. */
export async function endLastingBackend(): Promise<void> {
  await lasting?.end()
}

class LastingBackend {
  readonly #process: ChildProcess
  readonly #hasDied: Promise<undefined>
  /** Commands that wait for their turn, in their order. */
  readonly #queue: ((isTheirTurn: boolean) => void)[] = []
  #state: 'free' | 'busy' | 'waiting with a command' = 'busy'
  #timer: NodeJS.Timeout | undefined

  constructor() {
    this.#process = spawnBackend(backendCommandLine(shortCommands, {}))
    endWithLauncher(this.#process)
    this.#process.stdin?.on('error', () => {})
    const leave = () => this.#leave()
    this.#hasDied = exitCodeOf(this.#process).then(leave, leave)
    this.#after(longestStart, () => this.#sendAway())
    void this.#untilEndMark({ onOutput: () => {}, onErrorOutput: () => {} }).then(() => this.#next())
  }

  /** Undefined when the command has to go elsewhere: the process has died, or waits with another one. */
  async run({ action, args }: BackendCall, run: BackendRun): Promise<number | undefined> {
    if (!(await this.#turn())) return undefined
    this.#after(longestTurn, () => this.#sendAway())
    try {
      run.signal.throwIfAborted()
      const outcome = Promise.race([this.#untilEndMark(run), this.#hasDied])
      this.#process.stdin?.write(jsonLine({ name: action, args } satisfies ShortCall))
      return await unlessAborted(this.#process, outcome, run)
    } finally {
      this.#next()
    }
  }

  end(): Promise<void> {
    this.#leave()
    return endChild(this.#process)
  }

  #turn(): Promise<boolean> {
    if (this.#state === 'busy') return new Promise(resolve => this.#queue.push(resolve))
    const isFree = this.#state === 'free'
    if (isFree) this.#state = 'busy'
    return Promise.resolve(isFree)
  }

  #next(): void {
    const next = this.#queue.shift()
    this.#state = next ? 'busy' : 'free'
    this.#after(longestRest, () => this.end())
    next?.(true)
  }

  /** Each step of the process's life takes the place of the one before. */
  #after(milliseconds: number, step: () => void): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(step, milliseconds).unref()
  }

  #sendAway(): void {
    this.#state = 'waiting with a command'
    for (const goElsewhere of this.#queue.splice(0)) goElsewhere(false)
  }

  #leave(): undefined {
    if (lasting === this) lasting = null
    this.#sendAway()
  }

  /** The exit code that a process of its own would have had. */
  async #untilEndMark({ onOutput, onErrorOutput }: Pick<BackendRun, 'onOutput' | 'onErrorOutput'>): Promise<number> {
    const { stdout, stderr } = this.#process
    const [exitCode] = await Promise.all([untilEndMark(stdout, onOutput), untilEndMark(stderr, onErrorOutput)])
    return exitCode
  }
}

function untilEndMark(stream: Readable | null, receive: (bytes: Buffer) => void): Promise<number> {
  return new Promise(resolve => {
    const take = (bytes: Buffer) => {
      const end = Math.max(bytes.indexOf(endMarks.done), bytes.indexOf(endMarks.failed))
      receive(end < 0 ? bytes : bytes.subarray(0, end))
      if (end < 0) return
      stream?.off('data', take)
      resolve(bytes[end] === endMarks.done ? 0 : 1)
    }
    stream?.on('data', take)
  })
}
