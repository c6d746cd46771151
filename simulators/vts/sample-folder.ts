/*
 * Builds the folder that the simulated program runs in, from art files and the tables below.
 * `makeSampleFolder` creates the directories first, because the copying and writing that follow
 * need them, and ends with the configuration that `ProgramConfig` reads. `writeProgramFile`
 * separately adds the executable. Scene and item IDs are computed from fixed numbers, so they are
 * the same in each new folder.
 */
import { chmodSync, copyFileSync, cpSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { effectPreset } from './effect-presets.ts'
import { type ItemLayer, type SceneFile, sceneFileTemplate } from './item-layer.ts'
import { artFolder, mocPlaceholder, sampleModels, writeSampleModel } from './sample-models.ts'
import { defaultSettings, type Settings } from './settings.ts'
import { shaped, unityJson } from './unity-json.ts'
import { assetFolders, PROGRAM_FILE } from './vts-folder.ts'

/** Creates a VTube Studio installation with sample models, items, scenes, backgrounds and effects. */
export function makeSampleFolder(root: string, apiPort: number, settings: Settings): void {
  const folders = assetFolders(root)
  for (const folder of Object.values(folders)) mkdirSync(folder, { recursive: true })
  // Sample models that are not plain are left out of the folder.
  for (const model of sampleModels.filter(({ isPlain }) => isPlain)) {
    writeSampleModel(path.join(folders.models, model.folderName), model)
  }
  writeItems(folders.items)
  for (const scene of itemScenes) {
    writeJson(path.join(folders.itemScenes, `${scene.SceneName}.itemscene.json`), scene)
  }
  for (const [file, art] of backgrounds) copyFileSync(path.join(artFolder, art), path.join(folders.backgrounds, file))
  for (const [name, values] of effectPresets) {
    const preset = effectPreset(name, new Map(Object.entries(values)), settings.effectPresetShape)
    writeJson(path.join(folders.effects, `${name}.effects.json`), preset)
  }
  // The first run finds Inky as its last model and the API switched on. The port is stored as text
  // because `ProgramConfig` looks for it in `StringData`.
  writeJson(path.join(folders.config, 'vts_config.json'), {
    StringData: [
      { Key: 'Config_LastModelPath', Value: 'Inky/Inky.vtube.json' },
      { Key: 'Config_APIPort', Value: String(apiPort) },
    ],
    IntData: [],
    FloatData: [],
    BoolData: [{ Key: 'Config_StartAPI', Value: true }],
  })
}

/**
 * Writes the program file as a script for both the shell and Node. That way its full path is in the process's command
 * line, and the path may be long and contain blanks.
 */
export function writeProgramFile(root: string): void {
  const file = path.join(root, PROGRAM_FILE)
  // The shell reads the second line as a command that does nothing, followed by `exec`; Node reads
  // it as a string and a comment. `exec` replaces the shell, so the process ID stays the one the
  // caller got from `spawn`, and signals reach Node directly.
  const script = [
    '#!/bin/sh',
    `':' //; exec "${process.execPath}" "$0" "$@"`,
    "require('node:module').enableCompileCache()",
    `import('${new URL('./main.ts', import.meta.url).href}').then(({ main }) => main(process.argv[1], process.argv.slice(2)))`,
  ]
  writeFileSync(file, `${script.join('\n')}\n`)
  // Needed so that other programs can start the file directly.
  chmodSync(file, 0o755)
  // Node runs a file with the extension ".exe" only as CommonJS
  writeFileSync(path.join(root, 'package.json'), '{ "type": "commonjs" }\n')
}

/**
 * Each name stands for `item-<name>.png` among the art and `<name>.png` in the item folder.
 */
const pictures = ['balloon', 'bread', 'fan', 'guitar', 'mic', 'mug', 'plant', 'sign', 'umbrella', 'wand']

function writeItems(folder: string): void {
  for (const name of pictures) copyFileSync(path.join(artFolder, `item-${name}.png`), path.join(folder, `${name}.png`))
  for (const name of ['balloon-float.gif', 'confetti.webm']) {
    copyFileSync(path.join(artFolder, name), path.join(folder, name))
  }
  // This item is a whole folder; the Karaoke scene refers to it by the folder's name.
  cpSync(path.join(artFolder, 'sparkle'), path.join(folder, 'sparkle'), { recursive: true })

  // A Live2D item needs a folder of its own: `crown.model3.json` names the moc and the texture
  // relative to itself, so the three names have to agree.
  const crown = path.join(folder, 'Crown')
  mkdirSync(crown, { recursive: true })
  copyFileSync(path.join(artFolder, 'item-crown.png'), path.join(crown, 'crown.png'))
  writeFileSync(path.join(crown, 'crown.moc3'), mocPlaceholder())
  writeJson(path.join(crown, 'crown.model3.json'), {
    Version: 3,
    FileReferences: { Moc: 'crown.moc3', Textures: ['crown.png'] },
  })
}

/**
 * The first argument goes into the IDs and has to differ between scenes. The last scene names a
 * picture that `writeItems` does not create, which gives a scene with a missing item.
 */
const itemScenes: readonly SceneFile[] = [
  itemScene(1, 'Tea_Time', 'Table', [
    { ItemFileName: 'mug.png', Position: { x: -48, y: -34, z: 0 }, Order: 2 },
    { ItemFileName: 'bread.png', Position: { x: 46, y: -36, z: 0 }, Order: 3, Rotation: 12 },
    { ItemFileName: 'plant.png', Position: { x: 84, y: -22, z: 0 }, Order: -1, IsLocked: true },
  ]),
  itemScene(2, 'Karaoke', 'Table', [
    {
      ItemFileName: 'mic.png',
      Order: 4,
      IsPinned: true,
      PinnedTo: 'Body',
      PinnedModel_InternalID: sampleModels[0]?.modelID,
    },
    { ItemFileName: 'sparkle', IsAnimated: true, AssetType: 3, Position: { x: 70, y: 30, z: 0 }, Order: 5 },
  ]),
  itemScene(3, 'Lost_Property', '', [{ ItemFileName: 'left-on-the-train.png', Order: 1 }]),
]

/**
 * Item IDs end in `number * 100 + index`: the second layer of scene 2 gets 201. IDs stay distinct
 * as long as a scene has at most 100 layers. The layer is spread last, so its own members win over
 * the ones set here.
 */
function itemScene(number: number, name: string, group: string, layers: readonly Partial<ItemLayer>[]): SceneFile {
  const content = {
    FileMetadata: {
      LastSavedVTubeStudioVersion: defaultSettings.version,
      LastSavedPlatform: 'Steam',
      TotalSaveCount: 1,
    },
    SceneName: name,
    SceneGroupName: group,
    SceneID: `5ce4e000${String(number).padStart(24, '0')}`,
    Items: layers.map((layer, index) => ({
      ItemName: layer.ItemFileName,
      ItemInstanceUUID: `17e40000${String(number * 100 + index).padStart(24, '0')}`,
      Scene: name,
      Group: group,
      ...layer,
    })),
  }
  // The layers name only some of their members, so the content passes through the template before
  // it counts as a `SceneFile`.
  return shaped(content, sceneFileTemplate)
}

/**
 * The name in the installation comes first, then the name among the art. Some have blanks, so
 * paths with blanks occur too.
 */
const backgrounds = [
  ['beach.png', 'background-beach.png'],
  ['evening room.png', 'background-room.png'],
  ['night city.png', 'background-night-city.png'],
  ['snowy night.webm', 'background-snowy-night.webm'],
] as const

/**
 * The name also becomes the file name. Values are text, even the numbers.
 */
const effectPresets = [
  ['Warm evening', { 'color_grading-strength': '1', 'color_grading-whitebalance_temperature': '35' }],
  [
    'Dreamy glow',
    {
      'bloom-strength': '0.8',
      'bloom-main_intensity': '0.6',
      'bloom-main_color_tint': 'FFD6E8FF',
      'vignette-color': '30204080',
    },
  ],
] as const

function writeJson(file: string, content: unknown): void {
  writeFileSync(file, unityJson(content))
}
