import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { replaceFileSync } from '../../platform/files.ts'
import type { UnknownRecord } from '../../shared/records.ts'

/** When VTube Studio notices files that were added after its start. */
export type NewFilesSeen = 'at once' | 'with the next file list' | 'after a restart'

/**
 * Behaviour of the simulated program. Times are in milliseconds. Where the real program's behaviour is unknown, tests
 * can choose it here.
 */
export const defaultSettings = {
  version: '1.35.10',
  /** Simulates the public beta, which lists art-mesh groups. */
  beta: false,
  framesPerSecond: 60,
  /** Delay of answers. Every second answer takes 2 ms more, so that answers come both before and after their events. */
  answerDelay: 1,
  /** Time from the start until the port opens. */
  startTime: 0,
  /** Time after the port has opened in which requests are accepted but not answered. */
  silentAfterStart: 0,
  /** Time from the request to close until the process ends. */
  quitTime: 0,
  /** What a plugin meets when the API is switched off: a closed port, or error 1 for each request. */
  switchedOffApi: 'closed port' as 'closed port' | 'error 1',
  /** Accepts compression, but then sends only one message that clients can read. */
  breaksCompression: true,
  /** Longest pause, every 5 s, in which nothing is answered, as when VTube Studio loads textures on its only thread. */
  maxStutterMs: 0,
  /**
   * True when a second start opens another VTube Studio, as for a duo stream. Otherwise the second one ends at once.
   */
  runsTwice: false,
  /** UDP port on loopback to which VTube Studio broadcasts its state; 0 for none. */
  broadcastPort: 0,
  /** The user's answer when a plugin asks for access. */
  permission: 'allow' as 'allow' | 'refuse' | 'leave open',

  modelLoadTime: 300,
  modelLoadPause: 2000,
  /** Answers no requests while a model loads, which takes up to 30 s for big ones. */
  silentWhileLoading: false,
  modelLoadAnswer: 'at once' as 'after loading' | 'at once',
  /** True when loading the current model again reads its files again; otherwise nothing happens. */
  reloadsLoadedModel: true,
  /** Refuses to load models for plugins until the user has loaded one. */
  refusesLoadWithoutModel: false,
  savesModelOnUnload: true,
  /** Time from the moment a model leaves the stage until its file is saved. */
  modelSaveDelay: 0,
  savesConfigOnExit: true,
  newModels: 'after a restart' as NewFilesSeen,
  newItems: 'with the next file list' as NewFilesSeen,
  newBackgrounds: 'after a restart' as 'at once' | 'after a restart',

  itemLimit: 60,
  /** Time after loading in which an item can't be unloaded. */
  itemSettleTime: 0,
  /** The `type` that the API reports for web items. */
  webItemType: 'Unknown',
  /** Pins an item to the model when a plugin loads it in front of the model. */
  pinsLoadedItems: false,
  movesPinnedItems: true,
  movesLockedItems: true,
  /** Loading time of each item in a scene. */
  sceneItemTime: 20,

  effectPresetsCached: 3000,
  /** Format of effect presets. Only VTube Studio can read `packed` ones. */
  effectPresetShape: 'list' as 'list' | 'members' | 'packed',
  restrictedEffectsAllowed: false,

  /** Delay between a hotkey and the new overlay state. */
  overlayDelay: 300,
  /** Time after an overlay hotkey in which no request is answered. */
  overlaySilence: 0,
  /** Reports the overlay as active with neutral values after it was switched off. */
  overlayStaysActive: false,
  /** Average colour of the captured display or window. */
  screenColor: { r: 96, g: 128, b: 192 },
}

export type Settings = typeof defaultSettings

/** All slow and refusing behaviour at once that a healthy VTube Studio can show. */
export const hardestSettings: Partial<Settings> = {
  maxStutterMs: 3000,
  runsTwice: true,
  silentWhileLoading: true,
  modelLoadTime: 3000,
  modelLoadPause: 2000,
  modelLoadAnswer: 'after loading',
  modelSaveDelay: 1000,
  itemSettleTime: 500,
  pinsLoadedItems: true,
  sceneItemTime: 200,
  effectPresetShape: 'packed',
  overlaySilence: 2000,
  overlayStaysActive: true,
}

/** A fault for requests of one type. */
export interface Fault {
  /** Replaces the default answer; a number is an `errorID`. */
  readonly answer?: number | 'none' | 'drop the connection' | 'close the port'
  /** Whether VTube Studio carries out the request all the same. By default only if the answer is the default one. */
  readonly carriedOut?: boolean
  /** Milliseconds before VTube Studio handles the request. */
  readonly delay?: number
  /** Milliseconds between carrying out the request and the answer. */
  readonly answerLate?: number
  /** Members to remove from the answer at any depth, as in an older version. */
  readonly missingMembers?: readonly string[]
  readonly portClosedFor?: number
  /** The fault applies only to requests whose data contain these members. */
  readonly only?: UnknownRecord
  /** How often the fault happens; once by default. With `always` it also survives restarts. */
  readonly times?: number | 'always'
}

export interface NamedFault extends Fault {
  readonly request: string
}

/** Content of `simulator.json`, by which tests find and control the program. */
export interface SimulatorFile {
  readonly settings: Partial<Settings>
  readonly faults: readonly NamedFault[]
  /** Process id of the test. The program ends with it, so that a crashed test leaves nothing running. */
  readonly owner?: number
  /** The running programs, since two can run from one folder. */
  readonly running?: readonly (RunningWindow | null)[]
}

export interface RunningWindow {
  readonly pid: number
  readonly port: number
  readonly controlPort: number
}

export function readSimulatorFile(folder: string): SimulatorFile {
  try {
    return JSON.parse(readFileSync(simulatorFile(folder), 'utf8')) as SimulatorFile
  } catch {
    return { settings: {}, faults: [] }
  }
}

export function changeWindow(folder: string, window: number, running: RunningWindow | null): void {
  const windows = [...(readSimulatorFile(folder).running ?? [])]
  windows[window] = running
  changeSimulatorFile(folder, { running: windows })
}

export function changeSimulatorFile(folder: string, change: Partial<SimulatorFile>): void {
  if (!existsSync(folder)) return // the test has deleted the installation
  replaceFileSync(simulatorFile(folder), JSON.stringify({ ...readSimulatorFile(folder), ...change }, null, 2))
}

function simulatorFile(folder: string): string {
  return path.join(folder, 'simulator.json')
}
