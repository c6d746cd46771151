import type { ChildProcess } from 'node:child_process'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { ControlMessage, ControlReply, ControlRequest } from '../app/lib/remote-control.ts'
import type { Edition } from '../app/scripts/build-page.ts'
import { runMainProcess } from '../app/scripts/run-main.ts'
import { type SimulatedVts, startSimulatedVts } from '../simulators/vts/index.ts'

export { startSimulatedVts } from '../simulators/vts/index.ts'

export interface LauncherOptions {
  readonly edition?: Edition
  /** The launcher's user-data folder. Pass the same folder again to keep its content between starts. */
  readonly userData?: string
  readonly vtsRoot?: string
  /** Program or script that replaces the backend program. */
  readonly backend?: string
  readonly env?: Readonly<Record<string, string>>
}

export interface Launcher {
  /** Runs an expression in the page and returns its result as plain data. */
  evaluate(expression: string): Promise<unknown>
  /** Saves a screenshot of the window. */
  screenshot(file: string): Promise<void>
  /** Returns the debug log. */
  log(): Promise<string>
  /** Closes the window as the user would, waits until the program has ended and returns its exit code. */
  close(): Promise<number | null>
}

/** Starts the real program with temporary folders and controls it from the test. */
export async function startLauncher(options: LauncherOptions = {}): Promise<Launcher> {
  const temporary = options.userData ? null : await mkdtemp(path.join(os.tmpdir(), 'launcher-'))
  const userData = options.userData ?? path.join(temporary as string, 'user')
  const vts = options.vtsRoot ? null : await startSimulatedVts()
  const process = await runMainProcess({
    edition: options.edition ?? 'global',
    items: [`--vts=${options.vtsRoot ?? vts?.folder}`],
    environment: environmentFor(userData, options),
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  })
  const program = new RunningProgram(process)
  try {
    await program.ready
    await program.ask({ ask: 'evaluate', expression: startOfPage })
  } catch (error) {
    await cleanUp(vts, temporary)
    throw error
  }

  const logFile = path.join(userData, 'launcher-debug.log')
  let finalLog: string | null = null
  const launcher: Launcher = {
    evaluate: expression => program.ask({ ask: 'evaluate', expression }),
    async screenshot(file) {
      await writeFile(file, Buffer.from(String(await program.ask({ ask: 'screenshot' })), 'base64'))
    },
    log: async () => finalLog ?? readFile(logFile, 'utf8'),
    async close() {
      program.ask({ ask: 'close' }).catch(() => {})
      const exitCode = await program.ended
      finalLog ??= await readFile(logFile, 'utf8').catch(() => '')
      await cleanUp(vts, temporary)
      return exitCode
    },
  }
  programs.set(launcher, program)
  return launcher
}

/**
 * Waits for the start of the page, which includes the first scan for models. Also closes the offer of Light Mode, which
 * would cover the page. `app` is missing until the page has its settings.
 */
const startOfPage = `globalThis.app?.started.then(() => configService.setRuntimeAutostartReminderDismissed(true))`

/** Skips the guide to a model's hotkeys, which would wait for the user after each launch. */
export const withoutGuide = 'void (globalModelOnboarding.handleAfterLaunch = async () => {})'

/** Allows restarts of VTube Studio for new models and backgrounds, as if the user had ticked "Don't ask again". */
export const mayRestartVts = `localStorage.setItem('tvr_vts_restart_notice_dismissed_v1', '1')`

/** Removes all messages, so that a test can wait for the next one even if it has the same text. */
export const forgetMessages = `document.querySelectorAll('.toast').forEach(toast => toast.remove())`

/** Records all sounds that the page plays in `window.heard`. */
export const keepSounds = `(() => {
  window.heard = []
  const { play } = HTMLMediaElement.prototype
  HTMLMediaElement.prototype.play = function () {
    if (this instanceof HTMLAudioElement) heard.push(this)
    return play.call(this)
  }
})()`

/** Sends real mouse and keyboard input. */
export function userOf(launcher: Launcher) {
  const program = programs.get(launcher)
  if (!program) throw new Error('Not a launcher of this process')
  const placeOf = (selector: string) =>
    program.ask({ ask: 'evaluate', expression: placeToClick(selector) }) as Promise<{ x: number; y: number }>
  return {
    click: (x: number, y: number, times?: number) => program.ask({ ask: 'click', x, y, times }),
    async clickOn(selector: string, times?: number) {
      await program.ask({ ask: 'click', ...(await placeOf(selector)), times })
    },
    async dropOn(selector: string, ...files: readonly string[]) {
      await program.ask({ ask: 'drop', ...(await placeOf(selector)), files })
    },
    type: (text: string) => program.ask({ ask: 'type', text }),
    press: (key: string) => program.ask({ ask: 'press', key }),
    slowDown: (times: number) => program.ask({ ask: 'slow-down', times }),
    processId: program.processId,
    startedAt: program.startedAt,
  }
}

/**
 * Returns the centre of the first matching element once it can be clicked there. Waits for dialogs that are opening and
 * for elements that are moving.
 */
export const placeToClick = (selector: string) => `(async () => {
  let before, cover
  // On a busy computer, an animation can begin many frames after its element has got it
  const isAnimated = ({ playState, effect }) => playState === 'running' && effect.getComputedTiming().endTime < Infinity
  const isMoving = element => element && (element.getAnimations().some(isAnimated) || isMoving(element.parentElement))
  const threePictures = async () => {
    for (let picture = 0; picture < 3; picture += 1) await new Promise(requestAnimationFrame)
  }
  for (const end = performance.now() + 25_000; performance.now() < end; await threePictures()) {
    const element = document.querySelector(${JSON.stringify(selector)})
    // On a busy computer, a dialog begins to open long after it was added to the page
    if (!element || element.closest('dialog:is(.dialog-overlay, .modal):not(.active)') || isMoving(element)) continue
    element.scrollIntoView({ block: 'nearest' })
    const { x, y, width, height } = element.getBoundingClientRect()
    const place = { x: x + width / 2, y: y + height / 2 }
    cover = document.elementFromPoint(place.x, place.y)
    const arrives = element.contains(cover) || cover?.closest('label')?.contains(element)
    if (arrives && place.x === before?.x && place.y === before.y) return place
    before = place
  }
  throw new Error(${JSON.stringify(selector)} + ' cannot be clicked; there is ' + cover?.outerHTML.slice(0, 200))
})()`

const programs = new WeakMap<Launcher, RunningProgram>()

/** The running main process, and the message channel to it. */
class RunningProgram {
  readonly processId: number
  /** Milliseconds since 1970. */
  readonly startedAt = performance.timeOrigin + performance.now()
  readonly ready: Promise<void>
  readonly ended: Promise<number | null>
  readonly #process: ChildProcess
  readonly #waiting = new Map<number, (reply: ControlReply) => void>()
  readonly #output: string[] = []
  #lastId = 0

  constructor(process: ChildProcess) {
    this.#process = process
    this.processId = process.pid ?? 0
    this.ended = new Promise(resolve => process.once('exit', resolve))
    for (const stream of [process.stdout, process.stderr]) {
      stream?.on('data', (piece: Buffer) => this.#output.push(piece.toString()))
    }
    this.ready = new Promise((resolve, reject) => {
      process.on('message', (message: ControlReply | 'ready') => {
        if (message === 'ready') resolve()
        else this.#waiting.get(message.id)?.(message)
      })
      process.once('error', reject)
      this.ended.then(code => reject(new Error(`The launcher ended with code ${code}:\n${this.#output.join('')}`)))
    })
    this.ready.catch(() => {})
    this.ended.then(() => {
      for (const [id, settle] of this.#waiting) settle({ id, error: 'The launcher has ended' })
    })
  }

  async ask(request: ControlRequest): Promise<unknown> {
    const id = ++this.#lastId
    const reply = await new Promise<ControlReply>(resolve => {
      this.#waiting.set(id, resolve)
      this.#process.send({ id, ...request } satisfies ControlMessage, error => {
        if (error) resolve({ id, error: error.message })
      })
    })
    this.#waiting.delete(id)
    if (reply.error !== undefined) throw new Error(reply.error)
    return reply.value
  }
}

/** Replaces all folders and settings of this computer's real user. */
function environmentFor(userData: string, options: LauncherOptions): NodeJS.ProcessEnv {
  return {
    ...process.env,
    LAUNCHER_USER_DATA: userData,
    APPDATA: path.join(userData, 'AppData'),
    HOME: path.join(userData, 'home'),
    LAUNCHER_HEADLESS: '1',
    ...(options.backend ? { LAUNCHER_BACKEND: path.resolve(options.backend) } : {}),
    ...options.env,
  }
}

async function cleanUp(vts: SimulatedVts | null, temporary: string | null): Promise<void> {
  await vts?.stop()
  if (temporary) await rm(temporary, { recursive: true, force: true, maxRetries: 5 })
}
