import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, existsSync, mkdirSync, mkdtempSync, openSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { delay, withTimeLimit } from '../../shared/async/time-limit.ts'
import { type Control, callControl, type Remote, untilProcessEnds } from './control.ts'
import { clearJournal, readJournal } from './journal.ts'
import { configuredPort } from './program-config.ts'
import { makeSampleFolder, writeProgramFile } from './sample-folder.ts'
import {
  changeSimulatorFile,
  changeWindow,
  defaultSettings,
  type Fault,
  hardestSettings,
  readSimulatorFile,
  type Settings,
} from './settings.ts'
import type { StudioState } from './studio.ts'
import type { User } from './user.ts'
import { assetFolders, PROGRAM_FILE } from './vts-folder.ts'

const ERRORS_FILE = 'simulator-errors.txt'

export interface SimulatedVtsOptions {
  /**
   * Folder of the installation. Samples are added if it is empty. By default a temporary folder, which `stop` deletes.
   */
  readonly folder?: string
  /** False to leave the program closed. */
  readonly running?: boolean
  readonly settings?: Partial<Settings>
}

/** Creates or reuses an installation of the simulated VTube Studio, and starts it. */
export async function startSimulatedVts(options: SimulatedVtsOptions = {}): Promise<SimulatedVts> {
  const temporary = options.folder ? null : mkdtempSync(path.join(os.tmpdir(), 'simulated-vts-'))
  const folder = options.folder ?? path.join(temporary ?? '', 'VTube Studio')
  mkdirSync(folder, { recursive: true })
  if (!existsSync(assetFolders(folder).models)) {
    makeSampleFolder(folder, await freePort(), { ...defaultSettings, ...options.settings, ...moodOfRun() })
  }
  writeProgramFile(folder)
  clearJournal(folder)
  const settings = { ...readSimulatorFile(folder).settings, ...options.settings, ...moodOfRun() }
  changeSimulatorFile(folder, { settings, owner: process.pid })
  const vts = new SimulatedVts(folder, temporary)
  if (options.running ?? true) await vts.start()
  return vts
}

/** With `VTS_MOOD=hardest` all tests run with the most difficult VTube Studio. */
function moodOfRun(): Partial<Settings> {
  return process.env.VTS_MOOD === 'hardest' ? hardestSettings : {}
}

export class SimulatedVts {
  /** Folder of the installation, which the user would choose as VTube Studio's folder. */
  readonly folder: string
  readonly programFile: string
  readonly folders: ReturnType<typeof assetFolders>
  readonly #temporary: string | null
  readonly #window: number

  constructor(folder: string, temporary: string | null, window = 0) {
    this.folder = folder
    this.programFile = path.join(folder, PROGRAM_FILE)
    this.folders = assetFolders(folder)
    this.#temporary = temporary
    this.#window = window
  }

  /** The second program that runs from this folder. */
  get second(): SimulatedVts {
    return new SimulatedVts(this.folder, null, 1)
  }

  /** Port of the plugin API: the open one, or while closed the one in the settings. */
  get port(): number {
    return this.#running?.port || configuredPort(this.folders.config)
  }

  // Starting and ending the program. The launcher can do so, too, through the program file and the process.

  async start(...programArguments: string[]): Promise<void> {
    const errors = openSync(path.join(this.folder, ERRORS_FILE), 'a')
    // The program file is a script, which Windows can't start
    const [command, ...given] = process.platform === 'win32' ? [process.execPath, this.programFile] : [this.programFile]
    const child = spawn(command, [...given, ...programArguments], {
      cwd: this.folder,
      detached: true,
      stdio: ['ignore', 'ignore', errors],
    })
    closeSync(errors)
    child.unref()
    await this.#untilStarted(child)
  }

  /** Waits until the launcher has started the program. */
  async untilRunning(): Promise<void> {
    while (!(await this.isRunning())) await delay(10)
  }

  async isRunning(): Promise<boolean> {
    return this.state().then(
      () => true,
      () => false,
    )
  }

  /** Closes the program like the user: it saves its files and ends. */
  async quit(): Promise<void> {
    const running = this.#running
    if (!running) return
    const ended = untilProcessEnds(running.controlPort)
    await this.#control.quit().catch(() => {})
    await ended
  }

  /** Kills the program like the task manager: it saves nothing. */
  async kill(): Promise<void> {
    const running = this.#running
    if (!running || !(await this.isRunning())) return
    const ended = untilProcessEnds(running.controlPort)
    process.kill(running.pid, 'SIGKILL')
    await ended
    changeWindow(this.folder, this.#window, null)
  }

  /** Ends the program, and deletes the folder if it is temporary. */
  async stop(): Promise<void> {
    if (this.#window === 0) await this.second.stop()
    await withTimeLimit(this.quit(), { milliseconds: 3000, error: () => new Error('It does not close.') }).catch(
      () => {},
    )
    await this.kill()
    if (this.#temporary) rmSync(this.#temporary, { recursive: true, force: true })
  }

  // Reading the state. The lists survive restarts, and can be read while the program is closed.

  state(): Promise<StudioState> {
    return this.#control.state()
  }

  /** Returns all requests, or those of one type, with time and session. */
  requests(type?: string) {
    return readJournal(this.folder, 'request').filter(request => !type || request.type === type)
  }

  /**
   * Returns the path of each file that the program has written, relative to the installation. A file can occur several
   * times.
   */
  filesWritten(): string[] {
    return readJournal(this.folder, 'file').map(entry => entry.file)
  }

  /** Returns the plugins for which the user was asked for access. */
  questions() {
    return readJournal(this.folder, 'question')
  }

  runs() {
    return { starts: readJournal(this.folder, 'start'), ends: readJournal(this.folder, 'end') }
  }

  /** Returns errors of the simulator itself. If there are any, don't trust the test. */
  crashes() {
    return readJournal(this.folder, 'crash')
  }

  clearLists(): void {
    clearJournal(this.folder)
  }

  /** Actions of the user in VTube Studio. */
  readonly user = remote<User>((method, given) => this.#call('user', method, given))
  readonly #control = remote<Control>((method, given) => this.#call('control', method, given))

  /** Changes settings of the simulator. They stay after a restart. */
  async configure(settings: Partial<Settings>): Promise<void> {
    if (await this.isRunning()) return this.#control.configure(settings)
    changeSimulatorFile(this.folder, { settings: { ...readSimulatorFile(this.folder).settings, ...settings } })
  }

  /** Adds a fault for the next request of this type, or for as many as the fault says. */
  async addFault(request: string, fault: Fault): Promise<void> {
    if (await this.isRunning()) return this.#control.addFault({ ...fault, request })
    changeSimulatorFile(this.folder, { faults: [...readSimulatorFile(this.folder).faults, { ...fault, request }] })
  }

  async clearFaults(): Promise<void> {
    if (await this.isRunning()) return this.#control.clearFaults()
    changeSimulatorFile(this.folder, { faults: [] })
  }

  /** Accepts requests for this time, but answers none. */
  beSilent(milliseconds: number): Promise<void> {
    return this.#control.beSilent(milliseconds)
  }

  async #untilStarted(child: ChildProcess): Promise<void> {
    await once(child, 'spawn')
    while (!readSimulatorFile(this.folder).running?.some(window => window?.pid === child.pid)) {
      if (child.exitCode === 0) return // another VTube Studio runs already
      if (child.exitCode !== null) {
        const errors = readFileSync(path.join(this.folder, ERRORS_FILE), 'utf8')
        throw new Error(`The simulated VTube Studio did not start. ${errors}${this.crashes().at(-1)?.error ?? ''}`)
      }
      await delay(5)
    }
  }

  get #running() {
    return readSimulatorFile(this.folder).running?.[this.#window]
  }

  #call(target: 'control' | 'user', method: string, given: readonly unknown[]): Promise<unknown> {
    const running = this.#running
    if (!running) return Promise.reject(new Error('The simulated VTube Studio is not running.'))
    return callControl(running.controlPort, { target, method, given })
  }
}

function remote<Methods>(call: (method: string, given: readonly unknown[]) => Promise<unknown>): Remote<Methods> {
  const get =
    (_target: object, method: string) =>
    (...given: readonly unknown[]) =>
      call(method, given)
  return new Proxy({}, { get }) as Remote<Methods>
}

/**
 * Returns a free port. Avoids the range that the system uses for outgoing connections, which could take the port while
 * VTube Studio is closed.
 */
async function freePort(): Promise<number> {
  for (;;) {
    const port = 20_000 + Math.floor(Math.random() * 12_000)
    const isFree = await new Promise<boolean>(resolve => {
      const server = createServer()
      server.once('error', () => resolve(false))
      server.listen(port, '127.0.0.1', () => server.close(() => resolve(true)))
    })
    if (isFree) return port
  }
}
