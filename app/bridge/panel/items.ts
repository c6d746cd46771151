/*
 * Describes the page's requests for items as table rows, and translates the page's records into
 * the backend's `item_` members. The translating functions read the page's name of a value first
 * and the backend's name second, so callers may use either. Missing values become empty texts and
 * flags become the texts "true" or "false". Rows built with `handledWith` carry no payload
 * function, so their records aren't translated in the table.
 */
import type { CopiedItem, ItemFrames, VideoPage } from '../../../backend/commands/control-panel-assets.ts'
import type { SavedSceneLayers, SceneLayer, SceneLayers } from '../../../backend/commands/item-scene-editor.ts'
import type { MovedItem } from '../../../backend/vts/actions/item-moves.ts'
import type { PreparedItemScene } from '../../../backend/vts/actions/item-scenes.ts'
import type {
  ItemListResult,
  ItemState,
  LoadedItem,
  UnloadedItem,
  UnloadedItems,
} from '../../../backend/vts/actions/items.ts'
import type { UnknownRecord } from '../../../shared/records.ts'
import type { Answer } from '../../../shared/results.ts'
import { command, commandWith } from '../command-request.ts'
import { flagText, valueOrEmpty } from './payloads.ts'
import { handledWith, live, liveWith } from './request.ts'

/** Requests for items in VTube Studio's scene, their files, and saved item scenes. */
export const itemRequests = {
  cpGetItems: live<[includeAvailableFiles?: boolean], ItemListResult>('get_items', {
    defaults: [true],
    // Null counts as missing here and gives "true". Only an explicit false, or a text other than
    // "true" and "1", turns the file list off.
    payload: full => ({ include_available_files: flagText(full, true) }),
    isShared: true,
    fallback: { items: [] },
  }),
  cpLoadItem: live<[item?: ItemLoadPayload | string], LoadedItem>('load_item', { payload: itemLoad }),
  cpUnloadItem: live<[item?: ItemOnStage | string], UnloadedItem>('unload_item', { payload: itemUnload }),
  cpUnloadAllItems: live<[keptInstanceIDs?: readonly string[]], UnloadedItems>('unload_all_items', {
    payload: keptItems,
  }),
  cpFlipItem: live<[instanceId: string, flip?: boolean], MovedItem>('flip_item', {
    // A missing `flip` is sent as "false", not as an empty text.
    payload: (instanceId, flip) => ({ item_instance_id: valueOrEmpty(instanceId), item_flip: flagText(flip, false) }),
  }),
  cpUpdateItemState: liveWith<ItemStateChange, ItemState>('update_item_state', itemState),
  cpMoveItem: handledWith<ItemMove, LiveMove<MovedItem>>(),

  cpGetItemAnimFrames: command<[fileName: string], Answer<ItemFrames>>('cp-get-item-anim-frames', itemFile),
  cpCopyItemAsset: command<[fileName: string], Answer<CopiedItem>>('cp-copy-item-asset', itemFile),
  cpDeleteItemAsset: live<[fileName: string]>('delete_item_asset', { payload: itemFile }),
  cpGenerateVideoHtml: commandWith<{ readonly sourceFileName: string }, Answer<VideoPage>>('cp-generate-video-html'),

  cpPrepareItemScene: handledWith<ItemSceneRequest, PreparedItemScene & SceneCapability>({
    capability: 'vts_item_scene_1_35_10',
    capabilityUnavailable: true,
    reason: 'item_scene_bridge_unavailable',
  }),
  cpGetItemSceneEditor: commandWith<{ readonly sceneKey: string }, Answer<SceneLayers>>('cp-get-item-scene-editor'),
  cpSaveItemSceneEditor: commandWith<SceneEdit, Answer<SavedSceneLayers>>('cp-save-item-scene-editor'),
}

/** Missing members get VTube Studio's default values. */
export interface ItemLoadPayload {
  /**
   * A plain text given instead of the record is taken as this name.
   */
  readonly fileName: string
  readonly order?: number
  readonly positionX?: number
  readonly positionY?: number
  readonly size?: number
  readonly rotation?: number
  readonly fadeTime?: number
  /** Replaces items of the same file. True by default. */
  readonly uniqueInstance?: boolean
  /** Items of the same file that are not replaced. */
  readonly keptInstanceIDs?: readonly string[]
  readonly locked?: boolean
  /**
   * The only flag besides `uniqueInstance` that is sent as "true" when missing. Pass false to keep
   * the pin.
   */
  readonly unpinFromModel?: boolean
  readonly flipped?: boolean
}

/** Without `instanceId`, all items of the file are meant. */
export interface ItemOnStage {
  /**
   * A plain text given to `cpUnloadItem` is taken as this id, whereas `cpLoadItem` takes a plain
   * text as a file name.
   */
  readonly instanceId?: string
  readonly fileName?: string
}

/**
 * A flag that is absent from the record is sent as an empty text, which keeps it distinct from
 * false.
 */
export interface ItemStateChange {
  readonly instanceId: string
  readonly locked?: boolean
  readonly unpinFromModel?: boolean
}

/** Missing members stay unchanged. */
export interface ItemMove extends ItemOnStage {
  readonly order?: number
  readonly positionX?: number
  readonly positionY?: number
  readonly size?: number
  readonly rotation?: number
  readonly timeInSeconds?: number
  /** Set while the user drags. Only the newest position is sent then, and the answer is in `data`. */
  readonly live?: boolean
  readonly fast?: boolean
  /**
   * `itemMove` doesn't copy this member, `live` or `fast` into its result.
   */
  readonly minIntervalSeconds?: number
}

/** `superseded` answers count as success: a newer move has replaced this one. */
export type LiveMove<Members> = Partial<Members> & {
  /**
   * The same members can arrive here or at the top level, and all are optional, so readers have to
   * check both places.
   */
  readonly data?: Partial<Members> & { readonly skipped?: true; readonly superseded?: true }
}

interface ItemSceneRequest {
  readonly sceneId?: string
  readonly config?: object
  /** False leaves out the layers that are pinned to a model. */
  readonly includeModelSpecific?: boolean
}

/** Set when the live bridge could not be asked. */
interface SceneCapability {
  readonly capability?: string
  readonly capabilityUnavailable?: boolean
}

interface SceneEdit {
  readonly sceneKey: string
  /** The `sourceSha256` of the scene that was edited. */
  readonly expectedSha256: string
  readonly items: readonly SceneLayerEdit[]
}

/**
 * Picking the members from the backend's type ties both sides together: renaming one there stops
 * this from compiling.
 */
export type SceneLayerEdit = Pick<
  SceneLayer,
  'index' | 'itemKey' | 'positionX' | 'positionY' | 'size' | 'rotation' | 'order' | 'locked'
> & {
  readonly unpinFromModel: boolean
  /** For layers that show a web page. */
  readonly muted?: boolean
  readonly interactable?: boolean
}

function itemFile(fileName: string): object {
  return { item_file_name: valueOrEmpty(fileName) }
}

/** Also accepts the backend's names of the members, which some workflows and packages use. */
function itemLoad(item?: ItemLoadPayload | string): object {
  // `keptInstanceIDs` is taken out so that it isn't sent under the page's name. The null test is
  // needed because `typeof null` is 'object'. A missing item ends up as a record without a file
  // name.
  const { keptInstanceIDs, ...load }: Partial<ItemLoadPayload> & UnknownRecord =
    typeof item === 'object' && item !== null ? { ...item } : { fileName: item }
  // The caller's members come first so that the normalised ones overwrite them. For {
  // item_file_name: 'cat.png', size: 0 } the name is found under the backend's name, `item_size`
  // is 0, `item_order` is empty, `item_locked` is "false" and `item_unpin_from_model` is "true".
  return {
    ...load,
    ...keptItems(keptInstanceIDs),
    item_file_name: valueOrEmpty(load.fileName, load.item_file_name),
    item_order: valueOrEmpty(load.order, load.item_order),
    item_pos_x: valueOrEmpty(load.positionX, load.item_pos_x),
    item_pos_y: valueOrEmpty(load.positionY, load.item_pos_y),
    item_size: valueOrEmpty(load.size, load.item_size),
    item_rotation: valueOrEmpty(load.rotation, load.item_rotation),
    item_fade_time: valueOrEmpty(load.fadeTime, load.item_fade_time),
    item_unique_instance: flagText(load.uniqueInstance ?? load.item_unique_instance, true),
    item_locked: flagText(load.locked ?? load.item_locked, false),
    item_unpin_from_model: flagText(load.unpinFromModel ?? load.item_unpin_from_model, true),
    item_flip: flagText(load.flipped ?? load.item_flip, false),
  }
}

/**
 * An empty list adds no member at all, so in `itemLoad` an `item_kept_instance_ids` that the
 * caller gave directly stays in place.
 */
function keptItems(kept?: readonly string[]): object {
  return kept?.length ? { item_kept_instance_ids: kept } : {}
}

function itemUnload(item?: ItemOnStage | string): object {
  if (typeof item !== 'object' || item === null) return { item_instance_id: valueOrEmpty(item), item_file_name: '' }
  // Two spellings of the page's id are accepted, and the first that is neither undefined nor null
  // wins.
  const { instanceId, instanceID, item_instance_id, fileName, item_file_name }: UnknownRecord = { ...item }
  return {
    item_instance_id: valueOrEmpty(instanceId, instanceID, item_instance_id),
    item_file_name: valueOrEmpty(fileName, item_file_name),
  }
}

function itemState(change: ItemStateChange): object {
  const state: UnknownRecord = { ...change }
  // Tests whether the member exists, not its value: {} gives an empty text, but { locked:
  // undefined } gives "false". Callers must omit a flag to leave it unspecified.
  const flagOrLeave = (name: string, ownName: string) =>
    name in state || ownName in state ? flagText(state[name] ?? state[ownName], false) : ''
  return {
    ...state,
    item_instance_id: valueOrEmpty(state.instanceId, state.item_instance_id),
    item_locked: flagOrLeave('locked', 'item_locked'),
    item_unpin_from_model: flagOrLeave('unpinFromModel', 'item_unpin_from_model'),
  }
}

/**
 * Lists its members one by one instead of spreading the record, so nothing else the caller gave
 * gets through. Zero is kept: { fileName: 'cat.png', positionX: 0 } gives `item_pos_x` 0, and an
 * empty text for `item_order`.
 */
export function itemMove(change: ItemMove): object {
  // The copy has a wider type, which allows reading the backend's names that `ItemMove` doesn't
  // declare.
  const move: UnknownRecord = { ...change }
  return {
    item_instance_id: valueOrEmpty(move.instanceId, move.item_instance_id),
    item_file_name: valueOrEmpty(move.fileName, move.item_file_name),
    item_order: valueOrEmpty(move.order, move.item_order),
    item_pos_x: valueOrEmpty(move.positionX, move.item_pos_x),
    item_pos_y: valueOrEmpty(move.positionY, move.item_pos_y),
    item_size: valueOrEmpty(move.size, move.item_size),
    item_rotation: valueOrEmpty(move.rotation, move.item_rotation),
    item_move_time: valueOrEmpty(move.timeInSeconds, move.item_move_time),
  }
}
