import { lstat, readdir } from 'node:fs/promises'
import { insideFolder, removePatiently } from '../../../platform/files.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { isVideo } from '../../../shared/media-files.ts'
import { clamp } from '../../../shared/numbers.ts'
import { textOf } from '../../../shared/records.ts'
import { type Answer, errorText } from '../../../shared/results.ts'
import type { ActionContext } from '../action.ts'
import { isBuiltinAsset } from '../asset-pictures.ts'
import { type AssetSource, assetSource, ordinaryFile } from '../asset-source.ts'
import { ActionFailure, ConnectionLost, failed, refusalText, type Text, VtsRefusal } from '../errors.ts'
import { type ItemAsset, type ItemClass, itemAsset, itemKind, knownItemAsset } from '../item-assets.ts'
import { listItems, unloadItems } from '../items-on-stage.ts'
import type { AnswerOf, DataOf, ItemFile } from '../requests.ts'
import type { Memory, Session } from '../session.ts'
import { changeOrder, flipItem, itemOrder, moveItem, moveItemFull, nearestFree } from './item-moves.ts'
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
  readonly itemsInSceneCount: number
  readonly totalItemsAllowedCount: number
  /** False while a window is open in VTube Studio. */
  readonly canLoadItemsRightNow: boolean
}

/** A file that can be shown as an item, with each time that it is on stage. */
export interface ItemRecord extends ItemAsset, AssetSource {
  readonly fileName: string
  /** `PNG`, `JPG`, `GIF`, `AnimationFolder`, `Live2D`, `MP4` or `WEBM`. */
  readonly type: string
  readonly itemClass: ItemClass
  readonly isBuiltinAsset: boolean
  readonly loadedCount: number
  readonly instances: readonly ItemInstance[]
}

export interface ItemInstance {
  readonly instanceID: string
  /** The layer, from -30 to 30 without 0, which is the model. */
  readonly order: number
  readonly flipped: boolean
  readonly locked: boolean
  readonly pinnedToModel: boolean
}

export interface LoadedItem {
  readonly instanceID: string
  readonly fileName: string
  /** Items of the same file that made way for it. */
  readonly unloadedCount: number
}

export interface UnloadedItems {
  readonly unloadedCount: number
  /** VTube Studio still lists them while they fade out. */
  readonly instanceIDs: readonly string[]
}

export interface UnloadedItem {
  readonly unloadedCount: number
  /** Whether it has left the stage. */
  readonly confirmedBySceneState: boolean
}

export interface ItemState {
  readonly unpinResult: { readonly isPinned: boolean }
}

type Instance = AnswerOf<'ItemListRequest'>['itemInstancesInScene'][number]

/** Both kinds of read list every item and every scene; the light one takes the files as they were at the last look. */
async function getItems(context: ActionContext): Promise<Answer<ItemListResult>> {
  const { session, payload } = context
  const lookAgain = payload.include_available_files === 'true'
  if (lookAgain) session.forget(itemFiles)
  const installation = await context.installation()
  const [files, scene, entries, itemScenes] = await Promise.all([
    session.recall(itemFiles),
    listInstances(session),
    readdir(installation.items, { withFileTypes: true }).catch(() => []),
    listItemScenes(session, installation, lookAgain),
  ])
  const onDisk = new Map(entries.map(entry => [entry.name, entry]))
  // To look at each of thousands of ordinary files would take most of the time
  const items = await Promise.all(
    joinItems(files, scene.itemInstancesInScene, [...onDisk.keys()]).map(async item => {
      const { fileName, itemClass } = item
      const entry = onDisk.get(fileName)
      const isLink = entry?.isSymbolicLink() ?? false
      const known = !entry || isLink || lookAgain ? undefined : knownItemAsset(installation.items, fileName)
      const asset = known ?? (await itemAsset(installation.items, fileName, itemClass))
      return { ...item, ...asset, ...(isLink ? await assetSource(asset.filePath, context.driveLetter) : ordinaryFile) }
    }),
  )
  return {
    success: true,
    items,
    itemScenes,
    itemsInSceneCount: scene.itemsInSceneCount,
    totalItemsAllowedCount: scene.totalItemsAllowedCount,
    canLoadItemsRightNow: scene.canLoadItemsRightNow,
  }
}

/** Asking for the files makes VTube Studio read its disk, which can make the picture stutter. */
const itemFiles: Memory<readonly ItemFile[]> = {
  staleAfter: [],
  read: async session => (await listItems(session, { includeAvailableItemFiles: true })).availableItemFiles,
}

/**
 * An instance can be of a file that came after the last look; videos may be missing in VTube Studio's own list. Pages
 * on stage are no items: only a scene can bring them.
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
  const isUnique = payload.item_unique_instance === 'true' && before.itemInstancesInScene.length > 0
  if (isUnique) await makeWay(session, before, order)
  const unloaded = isUnique ? await unloadItems(session, { fileNames: [fileName] }, remaining() - 3000) : []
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
    // The bridge is replaced now and then; the stage must not empty itself each time.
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
  zh: 'VTube Studio 只能通过网页道具播放视频，请先生成 HTML 页面',
  en: 'VTube Studio shows videos as web items only: make an HTML page of it first',
  ja: 'VTube Studio は動画を Web アイテムとしてのみ表示します。先に HTML ページを作成してください',
}

/** An item keeps its layer while it fades out; the one that takes its place would land on the next. */
async function makeWay(session: Session, scene: AnswerOf<'ItemListRequest'>, order: number): Promise<void> {
  const holder = scene.itemInstancesInScene.find(instance => instance.order === order)
  const spare = holder ? nearestFree(scene.availableSpots, order) : null
  if (holder && spare !== null) await changeOrder(session, holder.instanceID, spare)
}

/** A file that is new to VTube Studio is found after a look at the files; a lost answer is looked up on stage. */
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
      const files = await session.recall(itemFiles)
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
    zh: `场景中最多只能有 ${limit} 个道具`,
    en: `The scene is full: it takes ${limit} items`,
    ja: `シーンがいっぱいです。アイテムは ${limit} 個までです`,
  })
}

async function unloadItem({ session, payload, remaining }: ActionContext): Promise<Answer<UnloadedItem>> {
  const instanceID = textOf(payload.item_instance_id)
  const fileName = textOf(payload.item_file_name)
  if (instanceID === '' && fileName === '')
    throw new ActionFailure({ zh: '未指定道具', en: 'No item was given', ja: 'アイテムが指定されていません' })
  const which = instanceID ? { instanceIDs: [instanceID] } : { fileNames: [fileName] }
  const unloadedCount = (await unloadItems(session, which, remaining() - 1000)).length
  const isOnStage = async () => {
    const { itemInstancesInScene } = await listInstances(session)
    return itemInstancesInScene.some(item => (instanceID ? item.instanceID === instanceID : item.fileName === fileName))
  }
  let stays = await isOnStage()
  // An item that is fading out is still listed, but cannot be removed once more.
  for (const start = Date.now(); unloadedCount === 0 && stays && Date.now() - start < longestFade; ) {
    await delay(100)
    stays = await isOnStage()
  }
  if (unloadedCount === 0 && stays)
    return failed({
      zh: 'VTube Studio 未移除该道具',
      en: 'The item was not removed',
      ja: 'アイテムは削除されませんでした',
    })
  return { success: true, unloadedCount, confirmedBySceneState: !stays }
}

const longestFade = 2000

async function unloadAllItems({ session, remaining }: ActionContext): Promise<Answer<UnloadedItems>> {
  const instanceIDs = await unloadItems(session, { unloadAllInScene: true }, remaining() - 500)
  return { success: true, unloadedCount: instanceIDs.length, instanceIDs }
}

async function updateItemState({ session, payload }: ActionContext): Promise<Answer<ItemState>> {
  const instanceID = textOf(payload.item_instance_id)
  const item = (await listInstances(session)).itemInstancesInScene.find(instance => instance.instanceID === instanceID)
  if (!item)
    return failed({
      zh: '场景中已没有此道具',
      en: 'This item is no longer in the scene',
      ja: 'このアイテムはもうシーンにありません',
    })
  const isPinned = payload.item_unpin_from_model === 'true' ? await unpin(session, instanceID) : item.pinnedToModel
  const result = { unpinResult: { isPinned } }
  const lock = textOf(payload.item_locked)
  if (lock === '' || (lock === 'true') === item.locked) return { success: true, ...result }
  return failed(
    {
      zh: 'VTube Studio 不支持从外部锁定已加载的道具，请在其中双击该道具',
      en: 'VTube Studio cannot lock a loaded item from outside; double-click it',
      ja: 'VTube Studio は読み込み済みのアイテムを外部からロックできません。アイテムをダブルクリックしてください',
    },
    result,
  )
}

async function deleteItemAsset(context: ActionContext): Promise<Answer> {
  const { session, payload, remaining } = context
  const fileName = textOf(payload.item_file_name)
  const file = insideFolder((await context.installation()).items, fileName)
  // A link counts by itself: what it leads to is not ours to delete.
  const isThere = file !== null && (await lstat(file).catch(() => null)) !== null
  if (!isThere)
    return failed({ zh: '找不到该道具文件', en: 'There is no such item file', ja: 'そのアイテムファイルはありません' })
  await unloadItems(session, { fileNames: [fileName] }, remaining() - 1500)
  // VTube Studio may still show it fading out
  await removePatiently(file)
  session.forget(itemFiles)
  await session.recall(itemFiles)
  return { success: true }
}

function listInstances(session: Session, fileName?: string): Promise<AnswerOf<'ItemListRequest'>> {
  const only = fileName === undefined ? {} : { onlyItemsWithFileName: fileName }
  return listItems(session, { includeItemInstancesInScene: true, ...only })
}

/** VTube Studio pins an item that lands on the model. Gives whether it is still pinned. */
async function unpin(session: Session, instanceID: string): Promise<boolean> {
  return (await session.request('ItemPinRequest', { pin: false, itemInstanceID: instanceID })).isPinned
}
