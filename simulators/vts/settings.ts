import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { replaceFileSync } from '../../platform/files.ts'
import type { UnknownRecord } from '../../shared/records.ts'

/** When VTube Studio notices a file that came after its start. */
export type NewFilesSeen = 'at once' | 'with the next file list' | 'after a restart'

/** How the simulated program behaves. Times are milliseconds. Where the real one is not known, this is the place to choose. */
export const defaultSettings = {
  version: '1.35.10',
  /** The public beta lists art-mesh groups. */
  beta: false,
  framesPerSecond: 60,
  /** Answers take this long and, every other time, 2 ms more, so that they come before or after their events. */
  answerDelay: 1,
  /** The port opens this long after the start. */
  startTime: 0,
  /** After that, requests are taken but not looked at for this long. */
  silentAfterStart: 0,
  /** Between being asked to close and the end of the process. */
  quitTime: 0,
  /** With the API switched off the port is closed, or open and every request refused with error 1. */
  switchedOffApi: 'closed port' as 'closed port' | 'error 1',
  /** Takes a client's offer to compress and is then understood only once. */
  breaksCompression: true,
  /** VTube Studio has one thread: every 5 s it looks at nothing for up to this long, as when it loads textures. */
  longestStutter: 0,
  /** Another start opens one more, as for a duo stream. Otherwise it ends at once. */
  runsTwice: false,
  /** UDP port on loopback for the state that VTube Studio broadcasts; 0 sends nothing. */
  broadcastPort: 0,
  /** What the user answers when a plugin asks for access. */
  permission: 'allow' as 'allow' | 'refuse' | 'leave open',

  modelLoadTime: 300,
  modelLoadPause: 2000,
  /** The whole API looks at nothing while a model loads, which big ones take 30 s for. */
  silentWhileLoading: false,
  modelLoadAnswer: 'at once' as 'after loading' | 'at once',
  /** Loading the loaded model reads its files anew, or does nothing. */
  reloadsLoadedModel: true,
  /** Some versions may refuse a load by a plugin until the user has chosen a model by hand. */
  refusesLoadWithoutModel: false,
  savesModelOnUnload: true,
  savesConfigOnExit: true,
  newModels: 'after a restart' as NewFilesSeen,
  newItems: 'with the next file list' as NewFilesSeen,
  newBackgrounds: 'after a restart' as 'at once' | 'after a restart',

  itemLimit: 60,
  /** Items cannot be unloaded for this long after they were loaded. */
  itemSettleTime: 0,
  /** `type` of web items, which also show videos. */
  webItemType: 'Unknown',
  /** An item that a plugin loads over the model is pinned to it. */
  pinsLoadedItems: false,
  movesPinnedItems: true,
  movesLockedItems: true,
  /** Time for each item while a scene loads. */
  sceneItemTime: 20,

  effectPresetsCached: 3000,
  /** Nobody but VTube Studio can read a packed one. */
  effectPresetShape: 'list' as 'list' | 'members' | 'packed',
  restrictedEffectsAllowed: false,

  /** The state follows the hotkey this late. */
  overlayDelay: 300,
  /** How long the whole API is silent after an overlay hotkey. */
  overlaySilence: 0,
  /** Switched off, the overlay still calls itself active, with neutral values. */
  overlayStaysActive: false,
  /** What a display or window shows on average. */
  screenColor: { r: 96, g: 128, b: 192 },
}

export type Settings = typeof defaultSettings

/** Everything at once that may meet a streamer on a bad evening, with a healthy VTube Studio all the same. */
export const hardestMood: Partial<Settings> = {
  longestStutter: 3000,
  runsTwice: true,
  silentWhileLoading: true,
  modelLoadTime: 3000,
  modelLoadPause: 2000,
  modelLoadAnswer: 'after loading',
  itemSettleTime: 500,
  pinsLoadedItems: true,
  sceneItemTime: 200,
  effectPresetShape: 'packed',
  overlaySilence: 2000,
  overlayStaysActive: true,
}

/** Something that goes wrong with requests of one type. */
export interface Fault {
  /** In place of the usual answer; a number is an `errorID`. */
  readonly answer?: number | 'none' | 'drop the connection' | 'close the port'
  /** Whether VTube Studio still does what was asked. Left out: only when the answer is the usual one. */
  readonly carriedOut?: boolean
  /** Milliseconds before VTube Studio looks at the request. */
  readonly delay?: number
  /** Milliseconds more before it answers. */
  readonly answerLate?: number
  /** Members that an older version does not have in its answer, at any depth. */
  readonly missingMembers?: readonly string[]
  readonly portClosedFor?: number
  /** Only requests whose data has these members. */
  readonly only?: UnknownRecord
  /** How often; once when left out. Faults for always stay over a restart. */
  readonly times?: number | 'always'
}

export interface NamedFault extends Fault {
  readonly request: string
}

/** `simulator.json`: how tests find the running program, and what it remembers for them. */
export interface SimulatorFile {
  readonly settings: Partial<Settings>
  readonly faults: readonly NamedFault[]
  /** The program ends with this process, so that a crashed test run leaves nothing behind. */
  readonly owner?: number
  /** By window: two can run from one folder. */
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
  if (!existsSync(folder)) return // the test has removed the installation
  replaceFileSync(simulatorFile(folder), JSON.stringify({ ...readSimulatorFile(folder), ...change }, null, 2))
}

function simulatorFile(folder: string): string {
  return path.join(folder, 'simulator.json')
}
