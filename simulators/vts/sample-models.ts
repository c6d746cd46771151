/*
 * Turns a fixed table of avatars into model folders on disk. `writeSampleModel` takes the contents
 * from the tables of meshes, groups and expressions, so that the names in hotkeys, model files and
 * the folder agree. `modelFile` builds the file that VTube Studio saves, and gets its hotkeys from
 * `sampleHotkeys`. IDs are derived from positions in the tables instead of being drawn at random,
 * so every run yields the same ones and tests can rely on them.
 */
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { type Hotkey, hotkeyTemplate, type ModelFile, modelFileTemplate } from './model-file.ts'
import { defaultSettings } from './settings.ts'
import { shaped, unityJson } from './unity-json.ts'

/** Folder with the sample images: each avatar and item as SVG and PNG. */
export const artFolder = fileURLToPath(new URL('../models/art/', import.meta.url))

export interface SampleModel {
  /** Name of the model's folder and files. */
  readonly folderName: string
  /**
   * Name inside the model file. It can differ from the folder's name: `Kohaku_v3` holds "Kohaku
   * Summer Festival".
   */
  readonly name: string
  readonly author: string
  /** Name of the model's PNG file in the art folder. */
  readonly art: string
  /**
   * 32 characters, the last 24 of which are the model's position in hexadecimal. The last two also
   * go into the IDs of its hotkeys.
   */
  readonly modelID: string
  /** True for models in the sample folder; the others are encrypted by the tests. */
  readonly isPlain: boolean
}

/**
 * Columns: folder name, name, author, art file, `isPlain`. The position of a row determines its
 * `modelID`, so a row inserted in the middle changes the IDs of all later models.
 */
const rows = [
  ['Inky', 'Inky', 'Tide Pool Studio', 'inky.png', true],
  ['Nimbus', 'Nimbus', 'Aya Kumo', 'nimbus.png', true],
  ['Ember', 'Ember', 'Hearthside', 'ember.png', true],
  ['Velvet_Noctis', 'Velvet Noctis', '夜航船', 'velvet.png', true],
  ['Morel', 'Morel', 'Hearthside', 'morel.png', true],
  ['Mochi', 'Mochi', 'Aya Kumo', 'mochi.png', false],
  ['Kohaku_v3', 'Kohaku Summer Festival', 'Nagi Atelier', 'kohaku.png', false],
  ['Lumen_Starlight', 'Lumen Starlight', 'Nagi Atelier', 'lumen.png', false],
  ['Bitto_2', 'Bitto 2.0', 'Tide Pool Studio', 'bitto.png', false],
  ['Yuzu', 'Yuzu', '夜航船', 'yuzu.png', false],
] as const

/**
 * Positions count from 1: the ID of Inky ends in `01`, and that of Yuzu, the tenth, in `0a`.
 */
export const sampleModels: readonly SampleModel[] = rows.map(([folderName, name, author, art, isPlain], index) => ({
  folderName,
  name,
  author,
  art,
  isPlain,
  modelID: sampleID('f0c5a11e', index + 1),
}))

/** Art meshes in the standard groups of models whose colours can be changed. */
const standardGroups: Readonly<Record<string, readonly string[]>> = {
  TVR_HAIR: ['HairBangs', 'HairFront', 'HairBack', 'HairSideL', 'HairSideR'],
  TVR_HAIR_BANGS: ['HairBangs'],
  TVR_HAIR_FRONT: ['HairFront'],
  TVR_HAIR_BACK: ['HairBack'],
  TVR_HAIR_SIDE_LEFT: ['HairSideL'],
  TVR_HAIR_SIDE_RIGHT: ['HairSideR'],
  TVR_EYES: ['IrisL', 'IrisR'],
  TVR_EYE_LEFT: ['IrisL'],
  TVR_EYE_RIGHT: ['IrisR'],
  TVR_EYE_HIGHLIGHTS: ['HighlightL', 'HighlightR'],
  TVR_EYE_HIGHLIGHT_LEFT: ['HighlightL'],
  TVR_EYE_HIGHLIGHT_RIGHT: ['HighlightR'],
  TVR_OUTFIT_TOP: ['Shirt', 'SleeveL', 'SleeveR'],
  TVR_OUTFIT_BOTTOM: ['Skirt'],
}
/**
 * The `Set` keeps one of each name, since `HairBangs`, for example, is in both `TVR_HAIR` and
 * `TVR_HAIR_BANGS`. `Tail1` of the author's groups is left out here, which is what makes it a mesh
 * that doesn't exist.
 */
const artMeshes = [...new Set([...Object.values(standardGroups).flat(), 'Face', 'Mouth', 'Body', 'RibbonL', 'RibbonR'])]

/** Groups of the model's author. Two have the same name, and one contains a mesh that no longer exists. */
const ownGroups: readonly (readonly [name: string, entries: readonly string[]])[] = [
  ['Ribbons', ['RibbonL']],
  ['Ribbons', ['RibbonR']],
  ['Tail', ['Tail1']],
]

/**
 * Columns: name of the hotkey, file name without its ending, parameter that the expression
 * changes. The order counts, because only the first four get a key combination in `sampleHotkeys`.
 */
const expressions = [
  ['Heart eyes', 'heart_eyes', 'ParamEyeHeart'],
  ['Blush', 'blush_soft', 'ParamCheek'],
  ['Tears', 'tears', 'ParamTears'],
  ['Glasses on', 'acc_glasses', 'ParamGlasses'],
  ['Angry', 'angry', 'ParamBrowAngry'],
  ['Star eyes', 'star_eyes', 'ParamEyeStar'],
] as const

/** Writes the folder of one model, with the author's files and those that VTube Studio saves. */
export function writeSampleModel(folder: string, model: SampleModel): void {
  const { folderName, art } = model
  const write = (file: string, content: unknown) => writeFileSync(path.join(folder, file), unityJson(content))
  // `recursive` also creates the model's own folder, so this has to come before anything is
  // written.
  mkdirSync(path.join(folder, 'expressions'), { recursive: true })
  // Without `recursive` this throws if the folder exists, so a model can't be written twice to the
  // same place.
  mkdirSync(path.join(folder, 'textures'))
  copyFileSync(path.join(artFolder, art), path.join(folder, 'icon.png'))
  copyFileSync(path.join(artFolder, art), path.join(folder, 'textures', 'texture_00.png'))
  writeFileSync(path.join(folder, `${folderName}.moc3`), mocPlaceholder())
  write(`${folderName}.model3.json`, {
    Version: 3,
    FileReferences: {
      Moc: `${folderName}.moc3`,
      Textures: ['textures/texture_00.png'],
      Physics: `${folderName}.physics3.json`,
      UserData: `${folderName}.userdata3.json`,
    },
  })
  // The five meshes whose names start with `Hair` get the value `hair`, the others an empty one.
  write(`${folderName}.userdata3.json`, {
    Version: 3,
    UserData: artMeshes.map(Id => ({ Target: 'ArtMesh', Id, Value: Id.startsWith('Hair') ? 'hair' : '' })),
  })
  // The count is a literal, so it has to change together with the list of names. The IDs run from
  // `PhysicsSetting1` to `PhysicsSetting3`.
  write(`${folderName}.physics3.json`, {
    Version: 3,
    Meta: {
      PhysicsSettingCount: 3,
      PhysicsDictionary: ['Hair front', 'Hair back', 'Skirt'].map((Name, index) => ({
        Id: `PhysicsSetting${index + 1}`,
        Name,
      })),
    },
  })
  for (const [, file, parameter] of expressions) {
    write(path.join('expressions', `${file}.exp3.json`), {
      Type: 'Live2D Expression',
      FadeInTime: 0.25,
      FadeOutTime: 0.25,
      Parameters: [{ Id: parameter, Value: 1, Blend: 'Add' }],
    })
  }
  // An animation without curves, so it moves nothing. The hotkey "Wave" refers to it by this file
  // name.
  write('wave.motion3.json', { Version: 3, Meta: { Duration: 1.5, Fps: 30, Loop: false }, Curves: [] })
  write(`${folderName}.vtube.json`, modelFile(model))
}

/** Returns a file with only the header of a MOC3 file. */
export function mocPlaceholder(): Buffer {
  // `alloc` fills the 64 bytes with zeros. The signature takes bytes 0 to 3, so the number goes
  // into byte 4.
  const bytes = Buffer.alloc(64)
  bytes.write('MOC3', 'latin1')
  bytes[4] = 3
  return bytes
}

/**
 * Numbers the art-mesh groups across both lists, the 14 standard ones first. The two groups named
 * `Ribbons` thus get IDs that end in `0f` and `10`, and only these tell them apart. The group IDs
 * don't depend on the model, so they are the same in all sample models.
 */
function modelFile({ folderName, name, modelID }: SampleModel): ModelFile {
  const content = {
    Name: name,
    ModelID: modelID,
    FileReferences: { Icon: 'icon.png', Model: `${folderName}.model3.json` },
    ModelSaveMetadata: { LastSavedVTubeStudioVersion: defaultSettings.version, LastSavedPlatform: 'Steam' },
    PhysicsSettings: { Use: true, PhysicsStrength: 50, WindStrength: 0 },
    GeneralSettings: { EnableExpressionSaving: true },
    Hotkeys: sampleHotkeys(modelID),
    HotkeySettings: {
      UseOnScreenHotkeys: false,
      UseKeyboardHotkeys: true,
      SendOnScreenHotkeysToPC: true,
      OnScreenHotkeyAlpha: 75,
    },
    ArtMeshDetails: {
      ModelArtMeshGroups: [...Object.entries(standardGroups), ...ownGroups].map(([Name, Entries], index) => ({
        ID: sampleID('6409f001', index + 1),
        Name,
        Entries,
      })),
    },
  }
  return shaped(content, modelFileTemplate)
}

function sampleHotkeys(modelID: string): Hotkey[] {
  // The first four expressions get Ctrl+1 to Ctrl+4; "Angry" and "Star eyes" have no keys and can
  // only be triggered in other ways.
  const toggles = expressions.map(([Name, file], index) => ({
    Name,
    Action: 'ToggleExpression',
    File: `${file}.exp3.json`,
    Triggers: index < 4 ? { Trigger1: 'LeftControl', Trigger2: `N${index + 1}` } : {},
  }))
  const others = [
    {
      Name: 'Clear expressions',
      Action: 'RemoveAllExpressions',
      Triggers: { Trigger1: 'LeftControl', Trigger2: 'N0' },
    },
    { Name: 'Wave', Action: 'TriggerAnimation', File: 'wave.motion3.json' },
    { Name: 'Go to the beach', Action: 'ChangeBackground', File: 'beach' },
    { Name: 'Tea time', Action: 'ToggleItemScene', File: 'Tea_Time' },
  ]
  // Numbers run across both lists, from 1 for "Heart eyes" to 10 for "Tea time". The first part of
  // the ID comes from the model: Inky's ID ends in `01`, which is padded to `bbbbbb01`. This keeps
  // hotkeys of different sample models apart.
  return [...toggles, ...others].map((hotkey, index) =>
    shaped({ ...hotkey, HotkeyID: sampleID(modelID.slice(-2).padStart(8, 'b'), index + 1) }, hotkeyTemplate),
  )
}

/**
 * Pads the number to 24 hexadecimal digits, so a `kind` of 8 characters gives an ID of 32. Number
 * 10 becomes 22 zeros followed by `0a`.
 */
function sampleID(kind: string, number: number): string {
  return kind + number.toString(16).padStart(24, '0')
}
