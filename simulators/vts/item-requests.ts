/*
 * Answers the requests that list, load, unload, move and pin items. Handlers read the request
 * data, check it in a fixed order in which the first failed check decides the error number, and
 * then change the shared `Items` or one of its instances. Loading, unloading and pinning throw an
 * `ApiError`, which ends the request. The checks of a move return a number for each item instead,
 * so one refused item doesn't stop the others.
 */
import { clamp } from '../../shared/numbers.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import type { ItemFiles } from './item-files.ts'
import type { ItemInstance, Items, Pin } from './items.ts'
import type { Models } from './models.ts'
import { shorterTurn } from './movement.ts'
import {
  ApiError,
  flagIn,
  isBetween,
  numberIn,
  type RequestTable,
  recordIn,
  recordsIn,
  type Session,
  textIn,
  textsIn,
  wholeNumberIn,
} from './request.ts'
import type { Settings } from './settings.ts'

const fadeModes = ['linear', 'easeIn', 'easeOut', 'easeBoth', 'overshoot', 'zip']
const angleTypes = ['RelativeToWorld', 'RelativeToCurrentItemRotation', 'RelativeToModel', 'RelativeToPinPosition']
const sizeTypes = ['RelativeToWorld', 'RelativeToCurrentItemSize']
/** Values up to this one leave a number of a move unchanged. */
const UNCHANGED = -1000

interface ItemRequestParts {
  readonly items: Items
  readonly files: ItemFiles
  readonly models: Models
  readonly settings: Settings
}

export function itemRequests(parts: ItemRequestParts): RequestTable {
  const { items, models, settings } = parts
  return {
    ItemListRequest: data => listItems(data, parts),

    ItemLoadRequest(data, session) {
      const instance = loadItem(data, session, parts)
      return { instanceID: instance.instanceID, fileName: instance.file.fileName }
    },

    ItemUnloadRequest(data, session) {
      if (models.windowOpen) throw new ApiError(800, 'Items cannot be unloaded while a window is open.')
      const meant = items.all.filter(item => isMeant(item, data, session))
      // A single item younger than `itemSettleTime` blocks the whole request, so that it never
      // removes just a part of the items.
      const isUnsettled = meant.some(({ loadedAt }) => performance.now() - loadedAt < settings.itemSettleTime)
      if (isUnsettled) throw new ApiError(800, 'Items cannot be unloaded right now.')
      const removed = items.remove(meant)
      return { unloadedItems: removed.map(item => ({ instanceID: item.instanceID, fileName: item.file.fileName })) }
    },

    ItemMoveRequest(data) {
      // Moves after the 64th are dropped without an error.
      const moves = recordsIn(data, 'itemsToMove').slice(0, 64)
      // The last move of an item replaces its earlier ones completely; they are not merged. The
      // item keeps its first place in the order, so moves for A, B, A are answered as A, B, with
      // the second move of A.
      const last = new Map(moves.map(move => [textIn(move, 'itemInstanceID'), move]))
      return {
        movedItems: [...last].map(([itemInstanceID, move]) => {
          const errorID = moveItem(items.find(itemInstanceID), move, parts)
          return { itemInstanceID, success: errorID === -1, errorID }
        }),
      }
    },

    ItemPinRequest(data) {
      const item = items.find(textIn(data, 'itemInstanceID'))
      if (!item) throw new ApiError(1050, 'The item is not loaded.')
      // If `wantedPin` throws, the assignment doesn't happen and the item keeps its former pin.
      item.pin = flagIn(data, 'pin') ? wantedPin(data, models) : null
      return { isPinned: item.pin !== null, itemInstanceID: item.instanceID, itemFileName: item.file.fileName }
    },
  }
}

function listItems(data: UnknownRecord, { items, files, models, settings }: ItemRequestParts) {
  const [fileName, instanceID] = [textIn(data, 'onlyItemsWithFileName'), textIn(data, 'onlyItemsWithInstanceID')]
  // An empty filter lets every item pass. If both are given, an item has to match both. The counts
  // in the answer ignore them: with 3 items in the scene and 1 match, `itemsInSceneCount` is 3.
  const instances = items.all.filter(
    item => (!fileName || item.file.fileName === fileName) && (!instanceID || item.instanceID === instanceID),
  )
  // `list` can scan the folder again, so it is called only when the request asks for files.
  const available = flagIn(data, 'includeAvailableItemFiles') ? files.list() : []
  return {
    itemsInSceneCount: items.all.length,
    totalItemsAllowedCount: settings.itemLimit,
    canLoadItemsRightNow: !models.windowOpen,
    availableSpots: flagIn(data, 'includeAvailableSpots') ? items.freeOrders : [],
    itemInstancesInScene: flagIn(data, 'includeItemInstancesInScene') ? instances.map(describe) : [],
    availableItemFiles: available
      .filter(file => !fileName || file.fileName === fileName)
      .map(file => ({
        fileName: file.fileName,
        type: file.type,
        loadedCount: items.all.filter(item => item.file.fileName === file.fileName).length,
      })),
  }
}

function describe(item: ItemInstance) {
  // Item files without frames have a `frameCount` of -1, while a GIF has at least 1. So a still
  // GIF, too, is reported with a frame rate of 15 and the current frame 0.
  const isAnimated = item.file.frameCount > 0
  return {
    fileName: item.file.fileName,
    instanceID: item.instanceID,
    order: item.order,
    type: item.file.type,
    censored: item.censored,
    flipped: item.flipped,
    locked: item.locked,
    smoothing: item.smoothing,
    framerate: isAnimated ? 15 : 0,
    frameCount: item.file.frameCount,
    currentFrame: isAnimated ? 0 : -1,
    pinnedToModel: item.pin !== null,
    pinnedModelID: item.pin?.modelID ?? '',
    pinnedArtMeshID: item.pin?.artMeshID ?? '',
    groupName: item.groupName,
    sceneName: item.sceneName,
    fromWorkshop: item.file.fileName.startsWith('workshop_'),
  }
}

/**
 * Checks the values of the request first, then the file, then the room in the scene. A request
 * with order 0 and an unknown file therefore fails with 755, not 751.
 */
function loadItem(data: UnknownRecord, session: Session, parts: ItemRequestParts): ItemInstance {
  const { items, files, models, settings } = parts
  const fileName = textIn(data, 'fileName')
  const order = data.order === undefined ? 1 : wholeNumberIn(data, 'order')
  if (!fileName) throw new ApiError(750, 'The file name is missing.')
  if (textIn(data, 'customDataBase64')) throw new ApiError(9, 'Loading image data needs a permission.')
  if (models.windowOpen) throw new ApiError(753, 'Items cannot be loaded while a window is open.')
  if (!hasValidValues(data)) throw new ApiError(757, 'A value is out of range.')
  if (!isOrder(order)) throw new ApiError(755, 'The order has to be between -30 and 30, and not 0.')
  const file = files.find(fileName)
  if (!file) throw new ApiError(751, `There is no item "${fileName}".`)
  if (items.isFull) throw new ApiError(754, 'The scene is full.')
  // Without `failIfOrderTaken`, a taken order is passed on to `items.add` as it is.
  if (flagIn(data, 'failIfOrderTaken') && !items.freeOrders.includes(order)) {
    throw new ApiError(756, 'The order is taken.')
  }
  const placement = {
    positionX: numberIn(data, 'positionX'),
    positionY: numberIn(data, 'positionY'),
    size: numberIn(data, 'size'),
    rotation: numberIn(data, 'rotation'),
  }
  // Both limits are strict: an item at 0.4, -0.4 counts as over the model, one at 0.5, 0 doesn't.
  const isOverModel = Math.abs(placement.positionX) < 0.5 && Math.abs(placement.positionY) < 0.5
  // The empty record given to `pinIn` names no art mesh, so the model's first one is used. The
  // check of `models.current` keeps a load without a model from failing with 1052.
  return items.add({
    file,
    placement,
    order,
    fadeTime: numberIn(data, 'fadeTime'),
    smoothing: numberIn(data, 'smoothing'),
    censored: flagIn(data, 'censored'),
    flipped: flagIn(data, 'flipped'),
    locked: flagIn(data, 'locked'),
    pin: settings.pinsLoadedItems && isOverModel && models.current ? pinIn({}, models) : null,
    sceneName: '',
    groupName: '',
    loadedBy: { session, leavesWithIt: flagIn(data, 'unloadWhenPluginDisconnects') },
  })
}

/**
 * Loading refuses what moving corrects: a size of 2 fails here with 757, while `targetIn` turns it
 * into 1.
 */
function hasValidValues(data: UnknownRecord): boolean {
  return (
    isBetween(numberIn(data, 'positionX'), -1000, 1000) &&
    isBetween(numberIn(data, 'positionY'), -1000, 1000) &&
    isBetween(numberIn(data, 'size'), 0, 1) &&
    isBetween(numberIn(data, 'fadeTime'), 0, 2) &&
    isBetween(numberIn(data, 'smoothing'), 0, 1)
  )
}

function isOrder(order: number): boolean {
  return order !== 0 && isBetween(order, -30, 30)
}

function isMeant(item: ItemInstance, data: UnknownRecord, session: Session): boolean {
  if (flagIn(data, 'unloadAllInScene')) return true
  // Plugins are compared by name, so items from an earlier session of the same plugin still count
  // as its own. An item whose `loadedBy` is null is never its own.
  const isOwn = item.loadedBy !== null && item.loadedBy.session.plugin?.name === session.plugin?.name
  if (flagIn(data, 'unloadAllLoadedByThisPlugin') && isOwn) return true
  // Items of others that the request lists are passed over without an error unless it allows them.
  // `unloadAllInScene` above doesn't need this permission.
  if (!isOwn && !flagIn(data, 'allowUnloadingItemsLoadedByUserOrOtherPlugins')) return false
  return (
    textsIn(data, 'instanceIDs').includes(item.instanceID) || textsIn(data, 'fileNames').includes(item.file.fileName)
  )
}

/** Moves an item. Returns the error number, or -1. */
function moveItem(item: ItemInstance | undefined, move: UnknownRecord, parts: ItemRequestParts): number {
  if (!item) return 900
  const seconds = clamp(numberIn(move, 'timeInSeconds'), 0, 30)
  // The fade mode counts only for a move that takes time: with 0 seconds an unknown one is
  // accepted. An empty one means 'linear'.
  if (seconds > 0 && !fadeModes.includes(textIn(move, 'fadeMode') || 'linear')) return 901
  flagIn(move, 'userCanStop')
  const order = move.order === undefined ? UNCHANGED : wholeNumberIn(move, 'order')
  // An order equal to the present one skips both checks, so it is accepted even while a window is
  // open.
  if (order > UNCHANGED && order !== item.order) {
    if (parts.models.windowOpen) return 903
    if (!parts.items.freeOrders.includes(order)) return 902
    item.order = order
  }
  if (flagIn(move, 'setFlip')) item.flipped = flagIn(move, 'flip')
  // A pin or lock holds back the movement only. Order and flip have changed by now, and the move
  // still counts as a success.
  const staysPut = (item.pin && !parts.settings.movesPinnedItems) || (item.locked && !parts.settings.movesLockedItems)
  if (!staysPut) item.movement.moveTo(targetIn(move, item), seconds)
  return -1
}

function targetIn(move: UnknownRecord, item: ItemInstance) {
  const present = item.movement.now
  // Takes the present value for -1000 and below. With an item at 0.3, a `positionX` of -1000 gives
  // 0.3, while -999 gives -999 and 1500 is cut to 1000 below.
  const wanted = (name: 'positionX' | 'positionY' | 'size' | 'rotation') => {
    const value = numberIn(move, name)
    return value > UNCHANGED ? value : present[name]
  }
  return {
    positionX: clamp(wanted('positionX'), -1000, 1000),
    positionY: clamp(wanted('positionY'), -1000, 1000),
    size: clamp(wanted('size'), 0, 1),
    rotation: shorterTurn(present.rotation, wanted('rotation')),
  }
}

/**
 * Checks the types of angle and size, then model and art mesh, then the vertices, which matter
 * only for 'Provided'. The pin keeps just the model and art mesh; the other values are checked and
 * not stored.
 */
function wantedPin(data: UnknownRecord, models: Models): Pin {
  const isMeasured =
    angleTypes.includes(textIn(data, 'angleRelativeTo')) && sizeTypes.includes(textIn(data, 'sizeRelativeTo'))
  if (!isMeasured) throw new ApiError(1051, 'The type of the angle or size is not valid.')
  const info = recordIn(data, 'pinInfo')
  const pin = pinIn(info, models)
  if (textIn(data, 'vertexPinType') === 'Provided' && !hasVertices(info)) {
    throw new ApiError(1054, 'The position on the art mesh is not valid.')
  }
  return pin
}

/** True when there are three different vertices whose weights add up to 1. */
function hasVertices(info: UnknownRecord): boolean {
  const ids = [1, 2, 3].map(number => numberIn(info, `vertexID${number}`))
  const weights = [1, 2, 3].map(number => numberIn(info, `vertexWeight${number}`))
  // The tolerance allows for rounded weights: three times 0.3333 adds up to 0.9999 and passes,
  // three times 0.33 gives 0.99 and fails.
  return new Set(ids).size === 3 && Math.abs(weights.reduce((sum, weight) => sum + weight) - 1) < 0.001
}

/** Reads to which art mesh an item is pinned. If the request names none, VTube Studio chooses one. */
export function pinIn(pinInfo: UnknownRecord, models: Models): Pin {
  const model = models.current
  const modelID = textIn(pinInfo, 'modelID')
  // An empty `modelID` means the current model. Any other model leads to 1052, even if it is
  // installed.
  if (!model || (modelID && modelID !== model.entry.id)) throw new ApiError(1052, 'This model is not loaded.')
  // For a model without art meshes the ID stays empty, matches nothing, and the call fails with
  // 1053.
  const artMeshID = textIn(pinInfo, 'artMeshID') || (model.live2d.artMeshes[0]?.id ?? '')
  const isThere = model.live2d.artMeshes.some(artMesh => artMesh.id === artMeshID)
  if (!isThere) throw new ApiError(1053, `The model has no art mesh "${artMeshID}".`)
  return { modelID: model.entry.id, artMeshID }
}
