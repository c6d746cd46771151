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

const maxStartMs = 2000
/**
 * A new process takes about as long to start. When a command runs longer, the commands behind it get processes of their
 * own.
 */
const maxCommandMs = 150
const maxIdleMs = 60_000

let residentBackend: ResidentBackend | null = null

/**
 * Runs a short command in the resident backend process, any other in a process of its own. Returns the exit code, as
 * `runBackendProcess` does.
 */
export async function runBackendCommand(call: BackendCall, run: BackendRun): Promise<number | null> {
  const isEnding = state.isUpdating || state.isQuitting
  if (needsOf(call.action).isShort && CONFIG.isOwnBackend && !isEnding) {
    residentBackend ??= new ResidentBackend()
    const exitCode = await residentBackend.run(call, run)
    if (exitCode !== undefined) return exitCode
    // End the partial output of the resident process, so that it doesn't join the next answer
    run.onOutput(Buffer.from('\n'))
  }
  return runBackendProcess(call, run)
}

/** Ends the resident backend process. Call it before the program files are replaced or removed. */
export async function endResidentBackend(): Promise<void> {
  await residentBackend?.end()
}

class ResidentBackend {
  readonly #process: ChildProcess
  readonly #hasDied: Promise<undefined>
  /** Waiting commands, in order. Each is told whether it may run in this process. */
  readonly #queue: ((isTheirTurn: boolean) => void)[] = []
  #state: 'free' | 'busy' | 'waiting with a command' = 'busy'
  #timer: NodeJS.Timeout | undefined

  constructor() {
    this.#process = spawnBackend(backendCommandLine(shortCommands, {}))
    endWithLauncher(this.#process)
    this.#process.stdin?.on('error', () => {})
    const leave = () => this.#retire()
    this.#hasDied = exitCodeOf(this.#process).then(leave, leave)
    this.#setTimer(maxStartMs, () => this.#redirectQueue())
    void this.#untilEndMark({ onOutput: () => {}, onErrorOutput: () => {} }).then(() => this.#startNext())
  }

  /**
   * Returns the exit code. Undefined when the command needs another process: this one has died, or its current command
   * takes too long.
   */
  async run({ action, args }: BackendCall, run: BackendRun): Promise<number | undefined> {
    if (!(await this.#waitForTurn())) return undefined
    this.#setTimer(maxCommandMs, () => this.#redirectQueue())
    try {
      run.signal.throwIfAborted()
      const outcome = Promise.race([this.#untilEndMark(run), this.#hasDied])
      this.#process.stdin?.write(jsonLine({ name: action, args } satisfies ShortCall))
      return await unlessAborted(this.#process, outcome, run)
    } finally {
      this.#startNext()
    }
  }

  end(): Promise<void> {
    this.#retire()
    return endChild(this.#process)
  }

  #waitForTurn(): Promise<boolean> {
    if (this.#state === 'busy') return new Promise(resolve => this.#queue.push(resolve))
    const isFree = this.#state === 'free'
    if (isFree) this.#state = 'busy'
    return Promise.resolve(isFree)
  }

  #startNext(): void {
    const next = this.#queue.shift()
    this.#state = next ? 'busy' : 'free'
    this.#setTimer(maxIdleMs, () => this.end())
    next?.(true)
  }

  /** Sets the process's one timer, which cancels the previous step. */
  #setTimer(milliseconds: number, step: () => void): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(step, milliseconds).unref()
  }

  #redirectQueue(): void {
    this.#state = 'waiting with a command'
    for (const goElsewhere of this.#queue.splice(0)) goElsewhere(false)
  }

  #retire(): undefined {
    if (residentBackend === this) residentBackend = null
    this.#redirectQueue()
  }

  /** Returns the exit code that the command would have had in a process of its own. */
  async #untilEndMark({ onOutput, onErrorOutput }: Pick<BackendRun, 'onOutput' | 'onErrorOutput'>): Promise<number> {
    const { stdout, stderr } = this.#process
    const [exitCode] = await Promise.all([untilEndMark(stdout, onOutput), untilEndMark(stderr, onErrorOutput)])
    return exitCode
  }
}

function untilEndMark(stream: Readable | null, receive: (bytes: Buffer) => void): Promise<number> {
  return new Promise(resolve => {
    const handleData = (bytes: Buffer) => {
      const end = Math.max(bytes.indexOf(endMarks.done), bytes.indexOf(endMarks.failed))
      receive(end < 0 ? bytes : bytes.subarray(0, end))
      if (end < 0) return
      stream?.off('data', handleData)
      resolve(bytes[end] === endMarks.done ? 0 : 1)
    }
    stream?.on('data', handleData)
  })
}
