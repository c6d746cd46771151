import { isLauncherHotkeyID } from '../../shared/launcher-hotkeys.ts'
import { isRecord, recordsIn, textOf, type UnknownRecord } from '../../shared/records.ts'
import { type HotkeyKind, launcherHotkeyID, sceneSlot } from './hotkey-marks.ts'
import type { KeyTriggers } from './hotkey-triggers.ts'
import type { ColorOverlayPreset } from './overlay-presets.ts'

/** What the launcher needs in the file of the model in use. */
export interface WantedHotkeys {
  /** Names without ending. */
  readonly backgrounds: readonly string[]
  readonly overlays: readonly ColorOverlayPreset[]
  /** Whether the hotkey of the launcher's item scene must exist. Once there it stays. */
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

/** From the content of a model's file to the new content. Asked again about its own result it changes nothing. */
export type ModelChange = (model: UnknownRecord) => ModelPlan

export function inTurn(...steps: readonly ModelChange[]): ModelChange {
  return model =>
    steps.reduce<ModelPlan>(
      (plan, step) => {
        const next = step(plan.model)
        return { model: next.model, changes: [...plan.changes, ...next.changes] }
      },
      { model, changes: [] },
    )
}

/** Adds what is missing, mends what differs, removes what has lost its background or preset. */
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
        changes.push({ kind, action: 'removed', hotkeyID: id })
        return []
      }
      if (holds(hotkey, need.members)) return [hotkey]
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

/** Sets the keys of the hotkeys named by id. Ids that the model lacks are left out: see `missingHotkeyIDs`. */
export function withTriggers(updates: ReadonlyMap<string, KeyTriggers>): ModelChange {
  return changeTriggers(hotkey => updates.get(textOf(hotkey.HotkeyID)))
}

/** Empties the keys of all hotkeys; the buttons on VTube Studio's own screen stay. */
export const withoutTriggers: ModelChange = changeTriggers(() => ({ Trigger1: '', Trigger2: '', Trigger3: '' }))

export function hotkeysOf(model: UnknownRecord): readonly UnknownRecord[] {
  return recordsIn(model.Hotkeys)
}

export function missingHotkeyIDs(model: UnknownRecord, ids: Iterable<string>): string[] {
  const known = new Set(hotkeysOf(model).map(hotkey => hotkey.HotkeyID))
  return [...ids].filter(id => !known.has(id))
}

/** The hotkey that switches to a background: the launcher's own, else one that the user made. */
export function backgroundHotkeyID(hotkeys: readonly UnknownRecord[], name: string): string | null {
  const fitting = hotkeys.filter(hotkey => servesBackground(hotkey, name))
  const own = launcherHotkeyID('background', name)
  return fitting.some(hotkey => hotkey.HotkeyID === own) ? own : textOf(fitting[0]?.HotkeyID) || null
}

/** Scene files are named with or without their ending. */
export function targetsSceneSlot(hotkey: UnknownRecord): boolean {
  return hotkey.Action === 'ToggleItemScene' && sameTarget(hotkey.File, sceneSlot.name)
}

/** The kind of a hotkey that the launcher added, else null. */
function launcherKind(hotkey: UnknownRecord): HotkeyKind | null {
  if (!isLauncherHotkeyID(hotkey.HotkeyID)) return null
  if (hotkey.Action === 'ScreenColorOverlay') return 'overlay'
  return hotkey.Action === 'ToggleItemScene' ? 'scene' : 'background'
}

interface NeededHotkey {
  readonly id: string
  readonly kind: HotkeyKind
  readonly name: string
  /** Members that must have these values; the user may change all others in VTube Studio. */
  readonly members: UnknownRecord
}

function neededHotkeys(wanted: WantedHotkeys, present: readonly UnknownRecord[]): NeededHotkey[] {
  const users = present.filter(hotkey => !isLauncherHotkeyID(hotkey.HotkeyID))
  const ownIDs = new Set(present.map(hotkey => hotkey.HotkeyID))
  const backgrounds = wanted.backgrounds
    .map(backgroundHotkey)
    .filter(need => ownIDs.has(need.id) || !users.some(hotkey => servesBackground(hotkey, textOf(need.members.File))))
  // Two hotkeys for one scene would make it unclear which one to fire.
  const scenes = wanted.itemScene && !users.some(targetsSceneSlot) ? [sceneHotkey] : []
  return [...backgrounds, ...wanted.overlays.map(preset => overlayHotkey(preset, present)), ...scenes]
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
  // A display is captured like a window that has the display's name.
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
 * How VTube Studio itself has recorded this window or display: it knows best. Our own hotkey still has that when the
 * user's is gone.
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

/** A display may be named as Windows does it, `\\.\DISPLAY1`, or without the beginning. */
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

/** Older versions drop members that they do not know, and every version rounds numbers: neither is a difference. */
function holds(present: unknown, wanted: unknown): boolean {
  if (present === undefined) return true
  if (typeof wanted === 'number') return typeof present === 'number' && Math.abs(present - wanted) < 0.01
  if (!isRecord(wanted)) return present === wanted || (typeof wanted === 'string' && sameTarget(present, wanted))
  return isRecord(present) && Object.entries(wanted).every(([member, value]) => holds(present[member], value))
}

/** Members that we do not know stay, at any depth. */
function merged(present: UnknownRecord, wanted: UnknownRecord): UnknownRecord {
  const members = Object.entries(wanted).map(([name, value]) => {
    const held = present[name]
    return [name, isRecord(held) && isRecord(value) ? merged(held, value) : value]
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

/** All members that VTube Studio writes; it reads files that lack the newer ones, but not reliably the older ones. */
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
