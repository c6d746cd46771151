/*
 * Puts a ready-made workflow, its cameras and its music into the stored state of the control
 * panel. The steps take their hotkey ids from the sample model's file, so that model must be in
 * the VTube Studio folder beforehand. The music is written as a file to the other folder, and the
 * workflow refers to it by path and address. Times are given in bars and turned into milliseconds
 * when a step is made.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { readSharedRendererStateKey, writeSharedRendererStateKey } from '../../app/lib/renderer-state.ts'
import { stepStyleOf } from '../../app/src/pages/control-panel/workflow/step-types.ts'
import { CP_STATE_KEY } from '../../app/src/services/cp-state.ts'
import { tune } from '../services/live-presets/tune.ts'
import { parseUnityJson } from '../vts/unity-json.ts'
import { assetFolders } from '../vts/vts-folder.ts'

/** Adds a small workflow and its cameras to a control panel that was never opened. */
export function welcomeWithShow(folder: string, vtsFolder: string): void {
  // Any stored value means that the panel has been used, so the user's own list isn't overwritten.
  if (readSharedRendererStateKey(CP_STATE_KEY) !== null) return
  // The show is built before anything is stored. If the model's file can't be read, the state
  // stays empty and a later call can try again.
  writeSharedRendererStateKey(CP_STATE_KEY, {
    schema: CP_STATE_KEY,
    cameras: { cameras, globalBodyType: null },
    workflows: { scripts: [firstShow(folder, vtsFolder)], activeScriptId: showId, order: [], folders: [] },
  })
}

const showId = 'wf_first_show'

/** Milliseconds per bar. The music has eight bars. */
const bar = 3200

/**
 * Each group of eight notes fills one bar of 3200 milliseconds, so a note takes 400. The last four
 * entries follow after the eighth bar.
 */
const notes = `
  c4 e4 g4 c5 g4 e4 g4 c5  b3 d4 g4 b4 g4 d4 g4 b4  a3 c4 e4 a4 e4 c4 e4 a4  f3 a3 c4 f4 c4 a3 c4 f4
  c4 e4 g4 e5 d5 c5 g4 e4  b3 d4 g4 d5 b4 g4 d4 g4  a3 c4 e4 c5 b4 a4 e4 c4  f3 a3 c4 a4 g4 f4 d4 b3  c4 - c5 -
`

/**
 * The camera's own members are spread last, so they would win over the shared values.
 */
const cameras = [
  { id: 'cam_show_stage', name: 'Whole stage', size: 0, positionY: 0 },
  { id: 'cam_show_singer', name: 'Singer', size: 22, positionY: -0.5 },
].map(camera => ({ positionX: 0, rotation: 0, expressionIds: [], timeInSeconds: 0.8, createdAt: 0, ...camera }))

/**
 * The ids run from `track_1` to `track_4`. The music names `track_4` directly, so its lane must
 * stay the fourth.
 */
const lanes = ['Face', 'Stage', 'Camera', 'Music'].map((label, index) => ({ id: `track_${index + 1}`, label }))

/** Returns the workflow. Each step starts on a beat of the music, and each expression is toggled by the same hotkey. */
function firstShow(folder: string, vtsFolder: string): object {
  const keys = keysOfInky(vtsFolder)
  // An unknown name gives an empty target instead of an error.
  const expression = (name: string, at: number) =>
    step('Face', 'expressions', 'expression', keys.get(name) ?? '', name, at)
  const item = (file: string, at: number, place: object) => {
    const made = step('Stage', 'items', 'item', file, path.parse(file).name, at)
    // The place is spread after the size, so an item could bring its own size instead of 0.32.
    return { ...made, params: { loadSettings: { useTransform: true, size: 0.32, ...place } } }
  }
  const camera = (index: 0 | 1, at: number) => {
    const { id = '', name = '' } = cameras[index] ?? {}
    return { ...step('Camera', 'cameras', 'camera', id, name, at), durationMs: 800 }
  }
  // The last argument counts bars: 0.25 starts at 800 milliseconds. As a second press turns an
  // expression off, every expression appears twice: Star eyes at 0.25 and 4, Blush at 2 and 7.5,
  // Heart eyes at 4.5 and 7.5. The wind lasts from 9600 to 16000 milliseconds.
  const steps = [
    // The model has no hotkey for this background yet
    { ...step('Stage', 'backgrounds', 'background', 'beach', 'beach', 0), requireReload: true },
    camera(0, 0),
    expression('Star eyes', 0.25),
    item('guitar.png', 1, { positionX: -0.5, positionY: -0.3 }),
    item('mic.png', 1.5, { positionX: 0.4, positionY: -0.4 }),
    camera(1, 2),
    expression('Blush', 2),
    { ...step('Stage', 'backgrounds', 'physicsWind', 'physics_wind', 'Sea breeze', 3), durationMs: 2 * bar },
    expression('Star eyes', 4),
    camera(0, 4),
    expression('Heart eyes', 4.5),
    step('Stage', 'postfx', 'postfx', 'Dreamy glow', 'Dreamy glow', 5),
    camera(1, 6),
    item('sparkle', 6, { positionX: 0.1, positionY: 0.4 }),
    expression('Heart eyes', 7.5),
    expression('Blush', 7.5),
    camera(0, 8),
  ]
  return { id: showId, name: 'Summer evening', steps, tracks: lanes, audios: [music(folder)] }
}

/**
 * The id joins type, target and start, so a target may be used again at another time. Other
 * characters than word characters and dots become underscores: `Dreamy glow` at bar 5 gives
 * `step_postfx_Dreamy_glow_5`.
 */
function step(lane: string, moduleId: string, type: string, targetId: string, targetName: string, atBar: number) {
  const { color, icon } = stepStyleOf(type)
  return {
    id: `step_${type}_${targetId}_${atBar}`.replace(/[^\w.]+/g, '_'),
    laneId: lanes.find(({ label }) => label === lane)?.id,
    moduleId,
    type,
    targetId,
    targetName,
    startMs: atBar * bar,
    durationMs: 1200,
    uiColor: color,
    uiIcon: icon,
  }
}

/** Returns the hotkey ids of the simulated VTube Studio's first model, by name. */
function keysOfInky(vtsFolder: string): ReadonlyMap<string, string> {
  const file = path.join(assetFolders(vtsFolder).models, 'Inky', 'Inky.vtube.json')
  const { Hotkeys } = parseUnityJson(readFileSync(file, 'utf8')) as {
    readonly Hotkeys: readonly { readonly Name: string; readonly HotkeyID: string }[]
  }
  // If two hotkeys share a name, the later one wins.
  return new Map(Hotkeys.map(({ Name, HotkeyID }) => [Name, HotkeyID]))
}

function music(folder: string): object {
  const file = path.join(folder, 'Summer evening.wav')
  const sound = tune(notes, 150)
  // An existing file of this name is overwritten.
  writeFileSync(file, sound)
  return {
    id: 'audio_first_show',
    name: 'Summer evening.wav',
    path: file,
    url: pathToFileURL(file).href,
    size: sound.length,
    laneId: 'track_4',
    waveform: waveOf(sound.subarray(44)),
  }
}

/** Returns the peaks of the music for its clip in the timeline. Samples are bytes around 128. */
function waveOf(samples: Uint8Array): readonly number[] {
  // Rounding up makes 320 parts cover all samples. With 1000 samples a part holds 4, so 250 parts
  // are filled and the rest are empty, with a peak of 0.
  const length = Math.ceil(samples.length / 320)
  // Silence is 128, so the samples 28 and 228 are equally loud, at 100.
  const loudest = (part: Uint8Array) =>
    part.reduce((loudestValue, value) => Math.max(loudestValue, Math.abs(value - 128)), 0)
  const peaks = Array.from({ length: 320 }, (_, index) =>
    loudest(samples.subarray(index * length, (index + 1) * length)),
  )
  // Dividing by the highest peak makes the loudest part 1, whatever the volume of the music.
  return peaks.map(peak => peak / Math.max(...peaks))
}
