import { isLauncherHotkeyID } from '../../shared/launcher-hotkeys.ts'
import { isRecord, recordsIn, textOf, type UnknownRecord } from '../../shared/records.ts'
import { sceneSlot } from '../../shared/scene-slot.ts'
import { type HotkeyKind, launcherHotkeyID } from './hotkey-marks.ts'
import type { KeyTriggers } from './hotkey-triggers.ts'
import type { ColorOverlayPreset } from './overlay-presets.ts'

/** What the current model's file must have hotkeys for. */
export interface WantedHotkeys {
  /** Names of the backgrounds, without extension. Null to keep their hotkeys as they are. */
  readonly backgrounds: readonly string[] | null
  /** Null to keep the hotkeys of all overlay presets as they are. */
  readonly overlays: readonly ColorOverlayPreset[] | null
  /** True when the launcher's item scene needs its hotkey. False doesn't remove an existing one. */
  readonly itemScene: boolean
}

export interface HotkeyChange {
  readonly kind: HotkeyKind | 'triggers'
  readonly action: 'added' | 'changed' | 'removed'
  readonly hotkeyID: string
}

export interface ModelPlan {
  readonly model: UnknownRecord
  readonly changes: readonly HotkeyChange[]
}

/** Returns the new content of a model's file. Applied to its own result, it changes nothing. */
export type ModelChange = (model: UnknownRecord) => ModelPlan

export function combineChanges(...steps: readonly ModelChange[]): ModelChange {
  return model =>
    steps.reduce<ModelPlan>(
      (plan, step) => {
        const next = step(plan.model)
        return { model: next.model, changes: [...plan.changes, ...next.changes] }
      },
      { model, changes: [] },
    )
}

/** Adds, corrects and removes the launcher's own hotkeys, so that they match the wanted backgrounds and presets. */
export function withLauncherHotkeys(wanted: WantedHotkeys): ModelChange {
  return model => {
    const hotkeys = hotkeysOf(model)
    const needed = new Map(neededHotkeys(wanted, hotkeys).map(hotkey => [hotkey.id, hotkey]))
    const changes: HotkeyChange[] = []
    const kept = hotkeys.flatMap(hotkey => {
      const id = textOf(hotkey.HotkeyID)
      const kind = launcherKind(hotkey)
      if (!kind) return [hotkey]
      const need = needed.get(id)
      needed.delete(id)
      if (!need) {
        if (kind === 'scene' && !wanted.itemScene) return [hotkey]
        if (kind === 'background' && !wanted.backgrounds) return [hotkey]
        if (kind === 'overlay' && !wanted.overlays) return [hotkey]
        changes.push({ kind, action: 'removed', hotkeyID: id })
        return []
      }
      if (hasValues(hotkey, need.members)) return [hotkey]
      changes.push({ kind: need.kind, action: 'changed', hotkeyID: id })
      return [merged(hotkey, need.members)]
    })
    const added = [...needed.values()].map(need => {
      changes.push({ kind: need.kind, action: 'added', hotkeyID: need.id })
      return { ...emptyHotkey, HotkeyID: need.id, Name: need.name, ...need.members }
    })
    return changes.length === 0 ? { model, changes } : { model: { ...model, Hotkeys: [...kept, ...added] }, changes }
  }
}

/** Sets the keys of hotkeys by their id. Ignores ids that the model lacks: see `missingHotkeyIDs`. */
export function withTriggers(updates: ReadonlyMap<string, KeyTriggers>): ModelChange {
  return changeTriggers(hotkey => updates.get(textOf(hotkey.HotkeyID)))
}

/** Removes the keys of all hotkeys. The buttons on VTube Studio's own screen stay. */
export const withoutTriggers: ModelChange = changeTriggers(() => ({ Trigger1: '', Trigger2: '', Trigger3: '' }))

export function hotkeysOf(model: UnknownRecord): readonly UnknownRecord[] {
  return recordsIn(model.Hotkeys)
}

export function missingHotkeyIDs(model: UnknownRecord, ids: Iterable<string>): string[] {
  const known = new Set(hotkeysOf(model).map(hotkey => hotkey.HotkeyID))
  return [...ids].filter(id => !known.has(id))
}

/** Returns the id of the hotkey that switches to a background: the launcher's own, else one that the user made. */
export function backgroundHotkeyID(hotkeys: readonly UnknownRecord[], name: string): string | null {
  const fitting = hotkeys.filter(hotkey => servesBackground(hotkey, name))
  const own = launcherHotkeyID('background', name)
  return fitting.some(hotkey => hotkey.HotkeyID === own) ? own : textOf(fitting[0]?.HotkeyID) || null
}

/** True for a hotkey that toggles the launcher's item scene. Its file may be named with or without extension. */
export function targetsSceneSlot(hotkey: UnknownRecord): boolean {
  return hotkey.Action === 'ToggleItemScene' && sameTarget(hotkey.File, sceneSlot.name)
}

/** Returns the kind of a hotkey that the launcher added; null for all others. */
function launcherKind(hotkey: UnknownRecord): HotkeyKind | null {
  if (!isLauncherHotkeyID(hotkey.HotkeyID)) return null
  if (hotkey.Action === 'ScreenColorOverlay') return 'overlay'
  return hotkey.Action === 'ToggleItemScene' ? 'scene' : 'background'
}

interface NeededHotkey {
  readonly id: string
  readonly kind: HotkeyKind
  readonly name: string
  /** Members that must have these values. The user may change all others in VTube Studio. */
  readonly members: UnknownRecord
}

function neededHotkeys(wanted: WantedHotkeys, present: readonly UnknownRecord[]): NeededHotkey[] {
  const users = present.filter(hotkey => !isLauncherHotkeyID(hotkey.HotkeyID))
  const ownIDs = new Set(present.map(hotkey => hotkey.HotkeyID))
  const backgrounds = (wanted.backgrounds ?? [])
    .map(backgroundHotkey)
    .filter(need => ownIDs.has(need.id) || !users.some(hotkey => servesBackground(hotkey, textOf(need.members.File))))
  // With two hotkeys for one scene it would be unclear which one to trigger
  const scenes = wanted.itemScene && !users.some(targetsSceneSlot) ? [sceneHotkey] : []
  const overlays = (wanted.overlays ?? []).map(preset => overlayHotkey(preset, present))
  return [...backgrounds, ...overlays, ...scenes]
}

function backgroundHotkey(name: string): NeededHotkey {
  return {
    id: launcherHotkeyID('background', name),
    kind: 'background',
    name: `BG: ${name}`,
    members: { Action: 'ChangeBackground', File: name, IsActive: true },
  }
}

const sceneHotkey: NeededHotkey = {
  id: launcherHotkeyID('scene', sceneSlot.name),
  kind: 'scene',
  name: 'Live preset items',
  members: {
    Action: 'ToggleItemScene',
    File: sceneSlot.name,
    IsActive: true,
    OnlyLoadOneRandomItem: false,
    DeactivateAfterSeconds: false,
  },
}

function overlayHotkey(preset: ColorOverlayPreset, present: readonly UnknownRecord[]): NeededHotkey {
  return {
    id: launcherHotkeyID('overlay', preset.id),
    kind: 'overlay',
    name: `CO: ${preset.name}`,
    members: { Action: 'ScreenColorOverlay', IsActive: true, ColorOverlay: colourOverlay(preset, present) },
  }
}

function colourOverlay(preset: ColorOverlayPreset, present: readonly UnknownRecord[]): UnknownRecord {
  if (!preset.on) return emptyHotkey.ColorOverlay
  // VTube Studio captures a display like a window that has the display's name
  const source = preset.is_static_color ? '' : preset.window_name || preset.display_id
  return {
    On: true,
    IsStaticColor: preset.is_static_color,
    Display: preset.display,
    WindowName: source,
    IncludeLeft: true,
    IncludeMid: true,
    IncludeRight: true,
    ...recordedCapture(source, present),
    BaseValue: preset.base_value,
    OverlayValue: preset.overlay_value,
    Smoothing: preset.smoothing,
    IncludeItems: preset.include_items,
    StaticColor: preset.static_color,
  }
}

/**
 * Returns how VTube Studio itself recorded a window or display in another overlay hotkey. Prefers the user's own
 * hotkeys to those of the launcher.
 */
function recordedCapture(source: string, present: readonly UnknownRecord[]): UnknownRecord {
  const isOwn = (hotkey: UnknownRecord) => isLauncherHotkeyID(hotkey.HotkeyID)
  const captures = [...present.filter(hotkey => !isOwn(hotkey)), ...present.filter(isOwn)]
    .filter(hotkey => hotkey.Action === 'ScreenColorOverlay')
    .map(hotkey => (isRecord(hotkey.ColorOverlay) ? hotkey.ColorOverlay : {}))
    .filter(overlay => overlay.IsStaticColor !== true && source !== '')
  const recorded = captures.find(overlay => sourceKey(textOf(overlay.WindowName)) === sourceKey(source)) ?? {}
  const members = ['Display', 'WindowName', 'IncludeLeft', 'IncludeMid', 'IncludeRight']
  return Object.fromEntries(members.filter(name => name in recorded).map(name => [name, recorded[name]]))
}

/** Returns the same key for both names of a display: `\\.\DISPLAY1` and `DISPLAY1`. */
function sourceKey(name: string): string {
  return name.toLowerCase().replace(/^\\\\\.\\/, '')
}

function servesBackground(hotkey: UnknownRecord, name: string): boolean {
  return hotkey.Action === 'ChangeBackground' && hotkey.IsActive !== false && sameTarget(hotkey.File, name)
}

function sameTarget(file: unknown, name: string): boolean {
  return (
    textOf(file)
      .toLowerCase()
      .replace(/\.itemscene\.json$/, '') === name.toLowerCase()
  )
}

/** True when the file has the wanted values. Ignores missing members, which older versions drop, and rounding. */
function hasValues(present: unknown, wanted: unknown): boolean {
  if (present === undefined) return true
  if (typeof wanted === 'number') return typeof present === 'number' && Math.abs(present - wanted) < 0.01
  if (!isRecord(wanted)) return present === wanted || (typeof wanted === 'string' && sameTarget(present, wanted))
  return isRecord(present) && Object.entries(wanted).every(([member, value]) => hasValues(present[member], value))
}

/** Merges two records at any depth. Keeps members that only `present` has. */
function merged(present: UnknownRecord, wanted: UnknownRecord): UnknownRecord {
  const members = Object.entries(wanted).map(([name, value]) => {
    const current = present[name]
    return [name, isRecord(current) && isRecord(value) ? merged(current, value) : value]
  })
  return { ...present, ...Object.fromEntries(members) }
}

function changeTriggers(wantedFor: (hotkey: UnknownRecord) => KeyTriggers | undefined): ModelChange {
  return model => {
    const changes: HotkeyChange[] = []
    const hotkeys = hotkeysOf(model).map(hotkey => {
      const wanted = wantedFor(hotkey)
      const present = isRecord(hotkey.Triggers) ? hotkey.Triggers : {}
      if (!wanted || Object.entries(wanted).every(([slot, key]) => textOf(present[slot]) === key)) return hotkey
      changes.push({ kind: 'triggers', action: 'changed', hotkeyID: textOf(hotkey.HotkeyID) })
      return { ...hotkey, Triggers: { ...emptyHotkey.Triggers, ...present, ...wanted } }
    })
    return changes.length === 0 ? { model, changes } : { model: { ...model, Hotkeys: hotkeys }, changes }
  }
}

/**
 * All members that VTube Studio writes. It can read a file without the newer ones, but not always without the older
 * ones.
 */
const emptyHotkey = {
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
  ColorScreenMultiplyPreset: { ArtMeshMultiplyAndScreenColors: [] },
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
}
