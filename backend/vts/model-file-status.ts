/*
 * Works out how far a model's file and the running VTube Studio are from the wanted hotkeys, and
 * whether closing that gap takes nothing, a reload or a restart. The caller's options become a
 * `ReloadRequest`, which `wantedChange` merges with the pending writes and the launcher's own
 * hotkeys into a single change. `reloadStatusOf` applies that change to the file's content as a
 * plan, then compares the plan with the running hotkeys and counts what is pending in each domain.
 * Saving is left to the caller, which must pass the same request and state to `wantedChange` to
 * get the change that the status describes.
 */
import { isLauncherHotkeyID } from '../../shared/launcher-hotkeys.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import type { Text } from '../../shared/text.ts'
import { backgroundKey } from './background-files.ts'
import { launcherHotkeyID } from './hotkey-marks.ts'
import {
  backgroundHotkeyID,
  combineChanges,
  hotkeysOf,
  type ModelChange,
  missingHotkeyIDs,
  withLauncherHotkeys,
  withTriggers,
} from './hotkey-plan.ts'
import { checkedTriggers, type KeyTriggers } from './hotkey-triggers.ts'
import { sceneHotkeyAmong } from './item-scene-hotkey.ts'
import type { PendingWrites } from './model-file-record.ts'
import type { ColorOverlayPreset } from './overlay-presets.ts'

/** What the panel wants in the model's file, besides the hotkeys for all backgrounds and overlay presets. */
export interface ReloadRequest {
  readonly triggers: ReadonlyMap<string, KeyTriggers>
  readonly itemScene: boolean
  /** Backgrounds that VTube Studio didn't find although it has their hotkeys. */
  readonly restartFor: readonly string[]
}

/** What is compared: the wanted hotkeys, those in the model's file, and those of the running VTube Studio. */
export interface HotkeyState {
  readonly modelID: string
  readonly file: UnknownRecord
  /** VTube Studio's current hotkeys. Its API shows neither their keys nor their overlay values. */
  readonly running: readonly { readonly hotkeyID: string; readonly type: string }[]
  /**
   * Its `triggers` are planned again together with the request's. Hotkeys in `changed` count as
   * not ready, even if the file needs no further change.
   */
  readonly waiting: PendingWrites
  /** Null if VTube Studio has no folder for them, such as while the user moves it, or if the folder can't be read. */
  readonly backgrounds: readonly { readonly name: string; readonly fileName: string; readonly isNew: boolean }[] | null
  /** Null while the presets can't be read. */
  readonly overlays: readonly ColorOverlayPreset[] | null
  /** Says why backgrounds or presets can't be read. */
  readonly unreadable: readonly Text[]
}

export interface ReloadStatus {
  readonly success: true
  readonly needsReload: boolean
  readonly needsRestart: boolean
  readonly applyMode: 'none' | 'reload' | 'restart'
  readonly modelID: string
  readonly domains: {
    readonly expressions: Domain & { readonly missingHotkeyIDs: readonly string[] }
    readonly backgrounds: Domain & HotkeyDomain<BackgroundStatus>
    readonly colorOverlay: Domain & HotkeyDomain<ResourceStatus>
    /**
     * Present only if the request asks for the item scene.
     */
    readonly itemSceneRuntime?: Domain
  }
  readonly summary: {
    readonly needsReload: boolean
    readonly needsRestart: boolean
    /**
     * Equals `needsReload`, which also covers restarts: a background that needs one is never
     * ready, so it is pending too.
     */
    readonly needsApply: boolean
    readonly applyMode: 'none' | 'reload' | 'restart'
    readonly totalPendingCount: number
  }
}

interface Domain {
  readonly needsReload: boolean
  readonly needsRestart: boolean
  readonly pendingCount: number
}

interface HotkeyDomain<Item> {
  readonly items: readonly Item[]
  /** Hotkeys of the launcher whose background or preset is gone: in the model's file, and in VTube Studio. */
  readonly extraConfigKeys: readonly string[]
  readonly extraRuntimeKeys: readonly string[]
}

interface ResourceStatus {
  readonly id: string
  readonly name: string
  readonly needsReload: boolean
  readonly needsRestart: boolean
  /**
   * True only if neither a reload nor a restart is needed.
   */
  readonly runtimeReady: boolean
}

export interface BackgroundStatus extends ResourceStatus {
  readonly file: string
  /**
   * Empty until VTube Studio itself has the hotkey, even if the plan already contains it.
   */
  readonly hotkeyID: string
}

/** Reads the caller's options. Ignores keys that VTube Studio doesn't have, since they could never be applied. */
export function reloadRequestOf(options: UnknownRecord): ReloadRequest {
  const updates = isRecord(options.expression_updates) ? options.expression_updates : {}
  // Entries whose keys `checkedTriggers` turns down become null here and are dropped below.
  const triggers = Object.entries(updates).map(([id, keys]) => [id, checkedTriggers(keys)] as const)
  const ids = options.force_background_restart_ids
  return {
    triggers: new Map(triggers.filter((entry): entry is [string, KeyTriggers] => entry[1] !== null)),
    itemScene: options.ensure_item_scene_runtime === true,
    restartFor: Array.isArray(ids) ? ids.map(textOf).filter(id => id !== '') : [],
  }
}

/** Returns all wanted changes to the model's file as one. */
export function wantedChange(
  request: ReloadRequest,
  sides: Pick<HotkeyState, 'backgrounds' | 'overlays' | 'waiting'>,
): ModelChange {
  // Null must not become an empty list: null means unknown, so existing hotkeys stay, while an
  // empty list means that there are no backgrounds.
  const backgrounds = sides.backgrounds?.map(background => background.name) ?? null
  return combineChanges(
    withTriggers(sides.waiting.triggers),
    withTriggers(request.triggers),
    withLauncherHotkeys({ backgrounds, overlays: sides.overlays, itemScene: request.itemScene }),
  )
}

export function reloadStatusOf(request: ReloadRequest, sides: HotkeyState): ReloadStatus {
  const { model: planned, changes } = wantedChange(request, sides)(sides.file)
  const hotkeys = hotkeysOf(planned)
  const running = new Set(sides.running.map(hotkey => hotkey.hotkeyID))
  const changed = new Set(changes.map(change => change.hotkeyID))
  // Being listed by VTube Studio isn't enough, since its API doesn't show keys or overlay values.
  // A running hotkey whose values differ from the plan is found through `changed`, and one that
  // was written but not yet loaded through `waiting`.
  const isReady = (id: string) => running.has(id) && !changed.has(id) && !sides.waiting.changed.has(id)
  const extras = (kind: 'background' | 'overlay', type: string) => ({
    extraConfigKeys: changes.filter(change => change.kind === kind && change.action === 'removed').map(idOf),
    extraRuntimeKeys: sides.running
      .filter(hotkey => hotkey.type === type && isLauncherHotkeyID(hotkey.hotkeyID))
      .map(idOf)
      .filter(id => !hotkeys.some(hotkey => hotkey.HotkeyID === id)),
  })

  // Both sides of the comparison go through `backgroundKey`, so that names are matched in the same
  // form.
  const restartFor = new Set(request.restartFor.map(backgroundKey))
  const backgrounds = (sides.backgrounds ?? []).map((background): BackgroundStatus => {
    const hotkeyID = backgroundHotkeyID(hotkeys, background.name) ?? ''
    // Independent of the hotkey: a background can have a running hotkey and still need a restart.
    // After a restart, the caller has to clear `restartFor`, or the same backgrounds would ask for
    // another one.
    const needsRestart = background.isNew || restartFor.has(backgroundKey(background.name))
    const needsReload = !isReady(hotkeyID)
    return {
      id: background.name,
      file: background.fileName,
      name: `BG: ${background.name}`,
      needsReload,
      needsRestart,
      runtimeReady: !needsReload && !needsRestart,
      hotkeyID: running.has(hotkeyID) ? hotkeyID : '',
    }
  })
  const overlays = (sides.overlays ?? []).map((preset): ResourceStatus => {
    const runtimeReady = isReady(launcherHotkeyID('overlay', preset.id))
    return { id: preset.id, name: preset.name, needsReload: !runtimeReady, needsRestart: false, runtimeReady }
  })
  // Checked against the file as it is, not the plan, and only for the hotkeys of this request.
  const missing = missingHotkeyIDs(sides.file, request.triggers.keys())
  const keys = changes.filter(change => change.kind === 'triggers').map(idOf)

  // A hotkey counts once, whatever the number of reasons: with a missing, b changed, and b and c
  // waiting, three are pending.
  return statusOf(sides.modelID, {
    expressions: {
      ...domain(new Set([...missing, ...keys, ...sides.waiting.triggers.keys()]).size, false),
      missingHotkeyIDs: missing,
    },
    backgrounds: hotkeyDomain(backgrounds, extras('background', 'ChangeBackground')),
    colorOverlay: hotkeyDomain(overlays, extras('overlay', 'ScreenColorOverlay')),
    ...(request.itemScene ? { itemSceneRuntime: sceneDomain(sides, hotkeys, isReady) } : {}),
  })
}

function sceneDomain(
  sides: HotkeyState,
  planned: readonly UnknownRecord[],
  isReady: (hotkeyID: string) => boolean,
): Domain {
  // The ids that VTube Studio runs and the planned hotkeys are both searched for a suitable scene
  // hotkey. If none is found, or it isn't ready, one change is pending.
  const known = sides.running.filter(hotkey => hotkey.type === 'ToggleItemScene').map(idOf)
  const hotkey = sceneHotkeyAmong(known, planned)
  return domain('hotkeyID' in hotkey && isReady(hotkey.hotkeyID) ? 0 : 1, false)
}

function hotkeyDomain<Item extends ResourceStatus>(
  items: readonly Item[],
  extras: Pick<HotkeyDomain<Item>, 'extraConfigKeys' | 'extraRuntimeKeys'>,
): Domain & HotkeyDomain<Item> {
  // A hotkey that leaves the file and still runs is in both lists but is one leftover: x in the
  // file's list, with x and y in the running one, makes two. With one unready item, three are
  // pending.
  const leftOver = new Set([...extras.extraConfigKeys, ...extras.extraRuntimeKeys]).size
  const pending = items.filter(item => !item.runtimeReady).length + leftOver
  return {
    ...domain(
      pending,
      items.some(item => item.needsRestart),
    ),
    items,
    ...extras,
  }
}

function domain(pendingCount: number, needsRestart: boolean): Domain {
  return { needsReload: pendingCount > 0, needsRestart, pendingCount }
}

function statusOf(modelID: string, domains: ReloadStatus['domains']): ReloadStatus {
  // An absent item scene has to be left out of `domains`, not set to undefined, because each value
  // is read here.
  const all: readonly Domain[] = Object.values(domains)
  const needsReload = all.some(each => each.needsReload)
  const needsRestart = all.some(each => each.needsRestart)
  // A restart outranks a reload, as it loads the model's file anyway. If two expressions need a
  // reload and one background a restart, the mode is `restart` and the total is 3.
  const applyMode = needsRestart ? 'restart' : needsReload ? 'reload' : 'none'
  const totalPendingCount = all.reduce((total, each) => total + each.pendingCount, 0)
  const flags = { needsReload, needsRestart, applyMode } as const
  return {
    success: true,
    ...flags,
    modelID,
    domains,
    summary: { ...flags, needsApply: needsReload, totalPendingCount },
  }
}

function idOf({ hotkeyID }: { readonly hotkeyID: string }): string {
  return hotkeyID
}
