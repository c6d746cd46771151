import { entriesOnConnectedDisk, namesOnConnectedDisk } from '../../../platform/file-lookup.ts'
import { insideFolder, removeWithRetry } from '../../../platform/files.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { isVideo } from '../../../shared/media-files.ts'
import { clamp } from '../../../shared/numbers.ts'
import { textOf, valuesIn } from '../../../shared/records.ts'
import { type Answer, errorText } from '../../../shared/results.ts'
import { isDiskError } from '../../disk-errors.ts'
import { ActionFailure, anyFailureOf, type Failure, failed, type Text } from '../../failures.ts'
import type { ActionContext } from '../action.ts'
import { type AssetLocation, assetLocation, ordinaryFile } from '../asset-location.ts'
import { isBuiltinAsset } from '../card-image.ts'
import { ConnectionLost, refusalText, VtsRefusal } from '../errors.ts'
import { type ItemAsset, type ItemClass, itemAsset, itemKind, knownItemAsset } from '../item-assets.ts'
import { listItems, unloadItems } from '../items-on-stage.ts'
import type { AnswerOf, DataOf, ItemFile } from '../requests.ts'
import type { CachedValue, Session } from '../session.ts'
import { changeOrders, flipItem, itemOrder, moveItem, moveItemFull, nearestFree } from './item-moves.ts'
import { type ItemSceneRecord, listItemScenes } from './item-scenes.ts'
import { numberOf } from './payload.ts'

export const itemActions = {
  get_items: getItems,
  load_item: loadItem,
  unload_item: unloadItem,
  unload_all_items: unloadAllItems,
  flip_item: flipItem,
  update_item_state: updateItemState,
  move_item: moveItem,
  move_item_full: moveItemFull,
  delete_item_asset: deleteItemAsset,
}

export interface ItemListResult {
  readonly items: readonly ItemRecord[]
  readonly itemScenes: readonly ItemSceneRecord[]
  /** Says why the item scenes can't be read now. `itemScenes` is empty then. */
  readonly sceneFailure?: Failure
  /** Item scenes with at least one loaded item. Missing when another backend program answers. */
  readonly scenesOnStage?: readonly SceneOnStage[]
  readonly itemsInSceneCount: number
  readonly totalItemsAllowedCount: number
  /** False while a window is open in VTube Studio. */
  readonly canLoadItemsRightNow: boolean
}

export interface SceneOnStage {
  readonly name: string
  readonly instanceIDs: readonly string[]
}

/** A file that can be loaded as an item, with its loaded instances. */
export interface ItemRecord extends ItemAsset, AssetLocation {
  readonly fileName: string
  /** VTube Studio's name for the kind of file: `PNG`, `JPG`, `GIF`, `AnimationFolder`, `Live2D`, `MP4` or `WEBM`. */
  readonly type: string
  readonly itemClass: ItemClass
  readonly isBuiltinAsset: boolean
  readonly loadedCount: number
  readonly instances: readonly ItemInstance[]
}

export interface ItemInstance {
  readonly instanceID: string
  /** The item's layer, from -30 to 30 without 0, which is the model. */
  readonly order: number
  readonly flipped: boolean
  readonly locked: boolean
  readonly pinnedToModel: boolean
}

export interface LoadedItem {
  readonly instanceID: string
  readonly fileName: string
  /** How many items of the same file were unloaded before. */
  readonly unloadedCount: number
}

export interface UnloadedItems {
  readonly unloadedCount: number
  /** Ids of the unloaded items. VTube Studio still lists them while they fade out. */
  readonly instanceIDs: readonly string[]
}

export interface UnloadedItem {
  readonly unloadedCount: number
  /** True when VTube Studio no longer lists the item. */
  readonly confirmedBySceneState: boolean
}

export interface ItemState {
  readonly unpinResult: { readonly isPinned: boolean }
}

type Instance = AnswerOf<'ItemListRequest'>['itemInstancesInScene'][number]

/**
 * Lists all items and item scenes. Without `include_available_files`, files that were seen before are not read again.
 */
async function getItems(context: ActionContext): Promise<Answer<ItemListResult>> {
  const { session, payload } = context
  const lookAgain = payload.include_available_files === 'true'
  if (lookAgain) session.forget(itemFiles)
  const installation = await context.installation()
  const [files, scene, entries, scenes] = await Promise.all([
    session.readCached(itemFiles),
    listInstances(session),
    unlessRefused(entriesOnConnectedDisk(installation.items), context),
    unlessRefused(listItemScenes(session, installation, lookAgain), context),
  ])
  const onDisk = new Map(entries.found.map(entry => [entry.name, entry]))
  // Skip ordinary files that are known already: with thousands of items, reading them takes most of the time
  const items = await Promise.all(
    joinItems(files, scene.itemInstancesInScene, [...onDisk.keys()]).map(async item => {
      const { fileName, itemClass } = item
      const isOrdinary = onDisk.get(fileName)?.isSymbolicLink() === false
      const known = isOrdinary && !lookAgain ? knownItemAsset(installation.items, fileName) : undefined
      const asset = known ?? (await itemAsset(installation.items, fileName, itemClass))
      return {
        ...item,
        ...asset,
        ...(isOrdinary ? ordinaryFile : await assetLocation(asset.filePath, context.driveLetter)),
      }
    }),
  )
  return {
    success: true,
    items,
    itemScenes: scenes.found,
    ...(scenes.refusal && { sceneFailure: scenes.refusal }),
    scenesOnStage: scenesIn(scene.itemInstancesInScene),
    itemsInSceneCount: scene.itemsInSceneCount,
    totalItemsAllowedCount: scene.totalItemsAllowedCount,
    canLoadItemsRightNow: scene.canLoadItemsRightNow,
  }
}

/** VTube Studio itself knows the items, so a folder that can't be read costs only what is in it. */
async function unlessRefused<Found>(
  list: Promise<readonly Found[]>,
  { log }: ActionContext,
): Promise<{ readonly found: readonly Found[]; readonly refusal?: Failure }> {
  try {
    return { found: await list }
  } catch (error) {
    if (!isDiskError(error)) throw error
    log(`Items are listed without a folder: ${errorText(error)}`)
    return { found: [], refusal: anyFailureOf(error) }
  }
}

function scenesIn(instances: readonly Instance[]): readonly SceneOnStage[] {
  const layers = instances.filter(({ sceneName }) => sceneName !== '')
  return [...Map.groupBy(layers, ({ sceneName }) => sceneName)].map(([name, own]) => ({
    name,
    instanceIDs: own.map(({ instanceID }) => instanceID),
  }))
}

/**
 * VTube Studio's list of item files. It is cached until `forget`: VTube Studio reads its disk for it, which can make
 * the avatar stutter.
 */
const itemFiles: CachedValue<readonly ItemFile[]> = {
  staleAfter: [],
  read: async session => (await listItems(session, { includeAvailableItemFiles: true })).availableItemFiles,
}

/**
 * Combines VTube Studio's file list with the loaded items and the videos on disk, since the list can lack new files and
 * videos. Leaves out web pages, which only an item scene can load.
 */
function joinItems(files: readonly ItemFile[], instances: readonly Instance[], onDisk: readonly string[]) {
  const types = new Map<string, string>(files.map(file => [file.fileName, file.type]))
  for (const instance of instances) if (!types.has(instance.fileName)) types.set(instance.fileName, instance.type)
  for (const name of onDisk.filter(isVideo)) if (!types.has(name)) types.set(name, 'Unknown')
  const items = [...types].filter(([fileName, type]) => type !== 'Unknown' || isVideo(fileName))
  return items.map(([fileName, type]) => {
    const loaded = instances.filter(instance => instance.fileName === fileName)
    return {
      fileName,
      ...itemKind(fileName, type),
      isBuiltinAsset: isBuiltinAsset(fileName),
      loadedCount: loaded.length,
      instances: loaded.map(({ instanceID, order, flipped, locked, pinnedToModel }) => ({
        instanceID,
        order,
        flipped,
        locked,
        pinnedToModel,
      })),
    }
  })
}

async function loadItem({ session, payload, remaining, log }: ActionContext): Promise<Answer<LoadedItem>> {
  const fileName = textOf(payload.item_file_name)
  if (fileName === '') throw new ActionFailure(refusalText(750))
  if (isVideo(fileName)) throw new ActionFailure(videosAreWebItems)
  const order = itemOrder(numberOf(payload.item_order) ?? 1)
  const before = await listItems(session, {
    includeAvailableSpots: true,
    includeItemInstancesInScene: true,
    onlyItemsWithFileName: fileName,
  })
  const replaced = payload.item_unique_instance === 'true' ? withoutKept(before.itemInstancesInScene, payload) : []
  if (replaced.length > 0) await moveAside(session, replaced, before.availableSpots, order)
  const instanceIDs = replaced.map(({ instanceID }) => instanceID)
  const unloaded = replaced.length > 0 ? await unloadItems(session, { instanceIDs }, remaining() - 3000) : []
  const instanceID = await load(session, before, {
    fileName,
    positionX: clamp(numberOf(payload.item_pos_x) ?? 0, -1000, 1000),
    positionY: clamp(numberOf(payload.item_pos_y) ?? 0, -1000, 1000),
    size: clamp(numberOf(payload.item_size) ?? 0.32, 0.01, 1),
    rotation: (numberOf(payload.item_rotation) ?? 0) % 360,
    fadeTime: clamp(numberOf(payload.item_fade_time) ?? 0.5, 0, 2),
    order,
    failIfOrderTaken: false,
    smoothing: 0,
    censored: false,
    flipped: payload.item_flip === 'true',
    locked: payload.item_locked === 'true',
    // Keep the items when the live bridge is restarted
    unloadWhenPluginDisconnects: false,
    customDataBase64: '',
    customDataAskUserFirst: false,
    customDataSkipAskingUserIfWhitelisted: true,
    customDataAskTimer: -1,
  })
  if (payload.item_unpin_from_model === 'true') {
    await unpin(session, instanceID).catch(error => log(`The new item stays pinned: ${errorText(error)}`))
  }
  return { success: true, instanceID, fileName, unloadedCount: unloaded.length }
}

const videosAreWebItems: Text = {
  zh: 'VTube Studio 只能通过网页挂件播放视频，请先生成网页挂件',
  en: 'VTube Studio shows videos as web items only: make a web item of it first',
  ja: 'VTube Studio は動画を Web アイテムとしてのみ表示します。先に Web アイテムを作成してください',
}

/**
 * Moves the item that has the wanted order aside. It would keep that order while it fades out, and the new item would
 * get the next one.
 */
async function moveAside(
  session: Session,
  replaced: readonly Instance[],
  availableSpots: readonly number[],
  order: number,
): Promise<void> {
  const holder = replaced.find(instance => instance.order === order)
  const spare = holder ? nearestFree(availableSpots, order) : null
  if (holder && spare !== null) await changeOrders(session, new Map([[holder.instanceID, spare]]))
}

/**
 * Loads an item. VTube Studio finds a new file only after it has listed its files again. If the answer is lost, the
 * item is looked up in the scene.
 */
async function load(
  session: Session,
  before: AnswerOf<'ItemListRequest'>,
  request: DataOf<'ItemLoadRequest'>,
): Promise<string> {
  try {
    return (await session.request('ItemLoadRequest', request)).instanceID
  } catch (error) {
    if (error instanceof VtsRefusal && error.errorID === sceneFull) throw fullScene(before.totalItemsAllowedCount)
    if (error instanceof VtsRefusal && error.errorID === unknownFile) {
      session.forget(itemFiles)
      const files = await session.readCached(itemFiles)
      if (!files.some(file => file.fileName === request.fileName)) throw error
      return (await session.request('ItemLoadRequest', request)).instanceID
    }
    if (!(error instanceof ConnectionLost)) throw error
    const known = new Set(before.itemInstancesInScene.map(instance => instance.instanceID))
    const { itemInstancesInScene } = await listInstances(session, request.fileName)
    const added = itemInstancesInScene.find(instance => !known.has(instance.instanceID))
    if (!added) throw error
    return added.instanceID
  }
}
const unknownFile = 751
const sceneFull = 754

function fullScene(limit: number): ActionFailure {
  return new ActionFailure({
    zh: `场景中最多只能有 ${limit} 个挂件`,
    en: `The scene is full: it takes ${limit} items`,
    ja: `シーンがいっぱいです。アイテムは ${limit} 個までです`,
  })
}

async function unloadItem({ session, payload, remaining }: ActionContext): Promise<Answer<UnloadedItem>> {
  const instanceID = textOf(payload.item_instance_id)
  const fileName = textOf(payload.item_file_name)
  if (instanceID === '' && fileName === '')
    throw new ActionFailure({ zh: '未指定挂件', en: 'No item was given', ja: 'アイテムが指定されていません' })
  const which = instanceID ? { instanceIDs: [instanceID] } : { fileNames: [fileName] }
  const unloadedCount = (await unloadItems(session, which, remaining() - 1000)).length
  const isOnStage = async () => {
    const { itemInstancesInScene } = await listInstances(session)
    return itemInstancesInScene.some(item => (instanceID ? item.instanceID === instanceID : item.fileName === fileName))
  }
  let stays = await isOnStage()
  // An item that is fading out is still listed but can't be unloaded again
  for (const start = Date.now(); unloadedCount === 0 && stays && Date.now() - start < maxFadeMs; ) {
    await delay(100)
    stays = await isOnStage()
  }
  if (unloadedCount === 0 && stays)
    return failed({
      zh: 'VTube Studio 未移除该挂件',
      en: 'The item was not removed',
      ja: 'アイテムは削除されませんでした',
    })
  return { success: true, unloadedCount, confirmedBySceneState: !stays }
}

const maxFadeMs = 2000

/** Unloads all items except those in `item_kept_instance_ids`. */
async function unloadAllItems({ session, payload, remaining, log }: ActionContext): Promise<Answer<UnloadedItems>> {
  const { itemInstancesInScene, canLoadItemsRightNow } = await listInstances(session)
  const unwanted = withoutKept(itemInstancesInScene, payload)
  const isClearing = unwanted.length === itemInstancesInScene.length
  if (isClearing && canLoadItemsRightNow && unwanted.length > 0) {
    const move = changeOrders(session, outermostOrders(unwanted))
    await move.catch(error => log(`Items keep their orders while they fade out: ${errorText(error)}`))
  }
  const which = isClearing ? { unloadAllInScene: true } : { instanceIDs: unwanted.map(({ instanceID }) => instanceID) }
  const instanceIDs = await unloadItems(session, which, remaining() - 500)
  return { success: true, unloadedCount: instanceIDs.length, instanceIDs }
}

/** Returns the instances that `item_kept_instance_ids` doesn't name. */
function withoutKept(
  instances: readonly Instance[],
  { item_kept_instance_ids }: ActionContext['payload'],
): readonly Instance[] {
  const kept = new Set(valuesIn(item_kept_instance_ids))
  return instances.filter(({ instanceID }) => !kept.has(instanceID))
}

/**
 * Returns an order for each item, as far from the model as possible: viewers see no difference. Items keep their orders
 * while they fade out, so the next show's items couldn't get these orders.
 */
function outermostOrders(instances: readonly Instance[]): ReadonlyMap<string, number> {
  const sorted = instances.toSorted((one, other) => Math.abs(other.order) - Math.abs(one.order))
  const side = (sign: number) => sorted.filter(({ order }) => Math.sign(order) === sign)
  return new Map(
    [1, -1].flatMap(sign => side(sign).map(({ instanceID }, index) => [instanceID, sign * (30 - index)] as const)),
  )
}

async function updateItemState({ session, payload }: ActionContext): Promise<Answer<ItemState>> {
  const instanceID = textOf(payload.item_instance_id)
  const item = (await listInstances(session)).itemInstancesInScene.find(instance => instance.instanceID === instanceID)
  if (!item)
    return failed({
      zh: '场景中已没有此挂件',
      en: 'This item is no longer in the scene',
      ja: 'このアイテムはもうシーンにありません',
    })
  const isPinned = payload.item_unpin_from_model === 'true' ? await unpin(session, instanceID) : item.pinnedToModel
  const result = { unpinResult: { isPinned } }
  const lock = textOf(payload.item_locked)
  if (lock === '' || (lock === 'true') === item.locked) return { success: true, ...result }
  return failed(
    {
      zh: 'VTube Studio 不支持从外部锁定已加载的挂件，请在其中双击该挂件',
      en: 'VTube Studio cannot lock a loaded item from outside; double-click it',
      ja: 'VTube Studio は読み込み済みのアイテムを外部からロックできません。アイテムをダブルクリックしてください',
    },
    result,
  )
}

async function deleteItemAsset(context: ActionContext): Promise<Answer> {
  const { session, payload, remaining } = context
  const fileName = textOf(payload.item_file_name)
  const { items } = await context.installation()
  const file = insideFolder(items, fileName)
  const names = await namesOnConnectedDisk(items)
  // Compare names only: a link may be deleted, but not the file that it leads to
  if (!file || !names.includes(fileName))
    return failed({ zh: '找不到该挂件文件', en: 'There is no such item file', ja: 'そのアイテムファイルはありません' })
  await unloadItems(session, { fileNames: [fileName] }, remaining() - 1500)
  // VTube Studio may keep the file open while the item fades out
  await removeWithRetry(file)
  session.forget(itemFiles)
  await session.readCached(itemFiles)
  return { success: true }
}

function listInstances(session: Session, fileName?: string): Promise<AnswerOf<'ItemListRequest'>> {
  const only = fileName === undefined ? {} : { onlyItemsWithFileName: fileName }
  return listItems(session, { includeItemInstancesInScene: true, ...only })
}

/** Unpins an item, since VTube Studio pins one that is loaded over the model. Returns whether it is still pinned. */
async function unpin(session: Session, instanceID: string): Promise<boolean> {
  return (await session.request('ItemPinRequest', { pin: false, itemInstanceID: instanceID })).isPinned
}
