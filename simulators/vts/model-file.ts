/*
 * Holds the default shape of a model's settings file, from which the types of such files and their
 * hotkeys are derived, together with the rules for ids. The templates are plain objects whose
 * values serve as defaults; models.ts hands them over when it reads a file or creates a new one.
 * Hotkeys then go through `asLoaded`, so that each has a well-formed id of its own before it is
 * used.
 */
import { randomBytes } from 'node:crypto'
import type { UnknownRecord } from '../../shared/records.ts'

/**
 * Stands for objects whose members the template does not list. Code that reads such a member has
 * to test its type first, as `save` in models.ts does with `=== true`. The same object is used in
 * many places of the templates, so it must not be changed.
 */
const anyMembers: UnknownRecord = {}
const anyEntries: readonly unknown[] = []

export const hotkeyTemplate = {
  HotkeyID: '',
  Name: '',
  Action: 'Unset',
  File: '',
  Folder: '',
  Position: { X: 0, Y: 0, Z: 0, Rotation: 0 },
  ColorOverlay: {
    On: false,
    IsStaticColor: false,
    Display: -1,
    WindowName: '',
    IncludeLeft: false,
    IncludeMid: false,
    IncludeRight: false,
    BaseValue: 0,
    OverlayValue: 0,
    Smoothing: 0,
    IncludeItems: false,
    StaticColor: { r: 0, g: 0, b: 0, a: 1 },
  },
  ColorScreenMultiplyPreset: { ArtMeshMultiplyAndScreenColors: anyEntries },
  HandGestureSettings: {
    GestureLeft: '',
    GestureRight: '',
    GestureCombinator: 'AND',
    AllowMirroredGesture: false,
    DeactivateExpWhenGestureNotDetected: false,
    SecondsUntilDetection: 0.5,
    SecondsDetected: 0,
    PercentDetected: 0,
  },
  LoadModelSettings: { LoadAtCurrentPosition: true },
  Triggers: { Trigger1: '', Trigger2: '', Trigger3: '', ScreenButton: -1 },
  TwitchTriggers: anyMembers,
  IsGlobal: true,
  IsActive: true,
  Minimized: true,
  StopsOnLastFrame: false,
  DeactivateAfterKeyUp: false,
  OnlyLoadOneRandomItem: false,
  DeactivateAfterSeconds: false,
  DeactivateAfterSecondsAmount: 10,
  FadeSecondsAmount: 0.5,
  OnScreenHotkeyColor: { r: 1, g: 1, b: 1, a: 1 },
  AutoCreated: false,
  SoundConfig: anyMembers,
}

/** All members of a `*.vtube.json` that VTube Studio keeps when it saves. */
export const modelFileTemplate = {
  Version: 1,
  Name: '',
  ModelID: '',
  FileReferences: { Icon: '', Model: '', IdleAnimation: '', IdleAnimationWhenTrackingLost: '' },
  ModelSaveMetadata: {
    LastSavedVTubeStudioVersion: '',
    LastSavedPlatform: '',
    LastSavedDateUTC: '',
    LastSavedDateLocalTime: '',
    LastSavedDateUnixMillisecondTimestamp: '0',
    TotalSaveCount: 0,
  },
  SavedModelPosition: {
    Position: { x: 0, y: 0, z: 0 },
    Rotation: { x: 0, y: 0, z: 0, w: 1 },
    Scale: { x: 1, y: 1, z: 1 },
  },
  ModelPositionMovement: anyMembers,
  ItemSettings: anyMembers,
  PhysicsSettings: anyMembers,
  GeneralSettings: anyMembers,
  ParameterSettings: anyEntries,
  Hotkeys: [hotkeyTemplate],
  HotkeySettings: anyMembers,
  ArtMeshDetails: {
    ArtMeshesExcludedFromPinning: anyEntries,
    ArtMeshesThatDeleteItemsOnDrop: anyEntries,
    ArtMeshSceneLightingMultipliers: anyEntries,
    ArtMeshMultiplyAndScreenColors: anyEntries,
    ModelArtMeshGroups: [{ ID: '', Name: '', Entries: [''] }],
  },
  ParameterCustomization: anyMembers,
  PhysicsCustomizationSettings: anyMembers,
  FolderInfo: anyMembers,
  UserCustomization: anyMembers,
  ModelFolder: 'This value is only used at runtime.',
  SavedActiveExpressions: [''],
}

/** Actions of hotkeys, as files and the API name them. */
export const hotkeyActions: readonly string[] = [
  'Unset',
  'TriggerAnimation',
  'ChangeIdleAnimation',
  'ToggleExpression',
  'RemoveAllExpressions',
  'MoveModel',
  'ChangeBackground',
  'ReloadMicrophone',
  'ReloadTextures',
  'CalibrateCam',
  'ChangeVTSModel',
  'TakeScreenshot',
  'ScreenColorOverlay',
  'RemoveAllItems',
  'ToggleItemScene',
  'DownloadRandomWorkshopItem',
  'ExecuteItemAction',
  'ArtMeshColorPreset',
  'ToggleTracker',
  'ToggleTwitchFeature',
  'LoadEffectPreset',
  'ToggleLive2DEditorAPI',
  'WebItemAction',
  'ToggleModelSound',
]

/**
 * Derived from the template, so a member added there is also part of the type. Texts are plain
 * strings here: the compiler does not check `Action` against `hotkeyActions`.
 */
export type ModelFile = typeof modelFileTemplate
export type Hotkey = ModelFile['Hotkeys'][number]
export type RecordedOverlay = Hotkey['ColorOverlay']

export function newID(): string {
  // 16 bytes give 32 hex digits, the form that `isID` accepts.
  return randomBytes(16).toString('hex')
}

/**
 * Tests the whole text: 31 digits or an id with dashes fail, while upper-case digits pass.
 */
export function isID(text: string): boolean {
  return /^[0-9a-f]{32}$/i.test(text)
}

/**
 * Returns hotkeys as VTube Studio loads them: invalid or duplicate ids are replaced, and numbers in the colour
 * overlay's settings are rounded.
 */
export function asLoaded(hotkeys: readonly Hotkey[]): Hotkey[] {
  const usedIDs = new Set<string>()
  return hotkeys.map(hotkey => {
    // The first hotkey with an id keeps it and later ones get a new one, so the order of the list
    // matters. With a valid id A, the ids A, A and "no id" become A and two new ids.
    const sound = isID(hotkey.HotkeyID) && !usedIDs.has(hotkey.HotkeyID)
    const HotkeyID = sound ? hotkey.HotkeyID : newID()
    usedIDs.add(HotkeyID)
    const { BaseValue, OverlayValue, Smoothing } = hotkey.ColorOverlay
    // The fraction is cut off towards zero: 12.9 becomes 12 and -2.7 becomes -2.
    const whole = {
      BaseValue: Math.trunc(BaseValue),
      OverlayValue: Math.trunc(OverlayValue),
      Smoothing: Math.trunc(Smoothing),
    }
    // Copies keep the given hotkey unchanged. `whole` has to come last, or the old numbers would
    // win.
    return { ...hotkey, HotkeyID, ColorOverlay: { ...hotkey.ColorOverlay, ...whole } }
  })
}
