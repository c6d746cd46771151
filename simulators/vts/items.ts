/*
 * Keeps the items on the simulated stage in one map, from loading until they have faded out. `add`
 * gives an item a free order and `remove` marks it as leaving before it is forgotten; both lead to
 * an `ItemEvent`. Items pinned to a model are saved in its folder when it leaves. On its return
 * they pass through `addLayer`, which turns a saved layer into a new instance.
 */
import path from 'node:path'
import type { UnknownRecord } from '../../shared/records.ts'
import type { Events } from './events.ts'
import type { ItemFile, ItemFiles } from './item-files.ts'
import { type ItemLayer, itemLayerTemplate, sceneFileTemplate } from './item-layer.ts'
import { newID } from './model-file.ts'
import type { LoadedModel, Models } from './models.ts'
import { Movement, type Placement } from './movement.ts'
import type { Session } from './request.ts'
import type { Settings } from './settings.ts'
import { fromStage, toStage, turnedRound } from './stage.ts'
import { shaped } from './unity-json.ts'
import type { VtsFolder } from './vts-folder.ts'

const PINNED_ITEMS_FILE = 'items_pinned_to_model.json'
/**
 * The 60 valid orders from -30 to 30, without 0. They must stay ascending, as `add` searches them
 * from both ends.
 */
const orders = [...Array(61).keys()].map(index => index - 30).filter(order => order !== 0)

export interface Pin {
  readonly modelID: string
  readonly artMeshID: string
}

/** The scene and group that an item was loaded with. Both are empty for a single item. */
export interface SceneNames {
  readonly sceneName: string
  readonly groupName: string
}

export interface NewItem extends SceneNames {
  readonly file: ItemFile
  readonly placement: Placement
  /**
   * The wanted order. The instance may get another one if this is taken.
   */
  readonly order: number
  readonly fadeTime: number
  readonly smoothing: number
  readonly censored: boolean
  readonly flipped: boolean
  readonly locked: boolean
  readonly pin: Pin | null
  /**
   * Null for items that come from a saved layer. `leavesWithIt` makes `sessionEnded` remove the
   * item.
   */
  readonly loadedBy: { readonly session: Session; readonly leavesWithIt: boolean } | null
}

/**
 * The starting placement is replaced by a `Movement`, whose `now` gives the current one.
 */
export interface ItemInstance extends Omit<NewItem, 'placement'> {
  readonly instanceID: string
  readonly movement: Movement
  order: number
  flipped: boolean
  locked: boolean
  pin: Pin | null
  /** True while the item fades out. It is still listed then, but can't be removed again. */
  leaving: boolean
  /**
   * Milliseconds of `performance.now()`, so compare it with that clock and not with `Date.now()`.
   */
  readonly loadedAt: number
}

interface ItemsParts {
  readonly folder: VtsFolder
  readonly files: ItemFiles
  readonly models: Models
  readonly settings: Settings
  readonly events: Events
}

export class Items {
  readonly #parts: ItemsParts
  readonly #instances = new Map<string, ItemInstance>()

  constructor(parts: ItemsParts) {
    this.#parts = parts
  }

  get all(): readonly ItemInstance[] {
    return [...this.#instances.values()]
  }

  /**
   * Items that are fading out still count, as they stay in the map until `#forget`. They hold on
   * to their order for as long, too.
   */
  get isFull(): boolean {
    return this.#instances.size >= this.#parts.settings.itemLimit
  }

  get freeOrders(): readonly number[] {
    return orders.filter(order => this.all.every(item => item.order !== order))
  }

  find(instanceID: string): ItemInstance | undefined {
    return this.#instances.get(instanceID)
  }

  /** Adds an item in the wanted order. If that is taken, uses the next free one in front, or else behind. */
  add({ placement, ...item }: NewItem): ItemInstance {
    const free = this.freeOrders
    // With 5 and 6 taken, a wanted 5 becomes 7. Only if everything from the wanted order up to 30
    // is taken does the search go down, to the highest free order below.
    const order = free.find(candidate => candidate >= item.order) ?? free.findLast(candidate => candidate < item.order)
    // Check `isFull` before calling, as `addLayer` does, if a full scene shouldn't throw.
    if (order === undefined || this.isFull) throw new Error('The scene is full.')
    const instance = {
      ...item,
      order,
      instanceID: newID(),
      movement: new Movement(placement),
      leaving: false,
      loadedAt: performance.now(),
    }
    this.#instances.set(instance.instanceID, instance)
    this.announce('Added', instance)
    return instance
  }

  /** Removes items after they have faded out. Returns those that were not fading out yet. */
  remove(items: readonly ItemInstance[], fadeTime?: number): readonly ItemInstance[] {
    // Skipping items that are already leaving keeps them from getting a second timer and a second
    // `Removed` event.
    const present = items.filter(item => !item.leaving)
    for (const item of present) {
      item.leaving = true
      const seconds = fadeTime ?? item.fadeTime
      // Without a fade the item is gone before `remove` returns, with no timer in between.
      // `leaveWith` passes 0 to get this.
      if (seconds === 0) this.#forget(item)
      else setTimeout(() => this.#forget(item), seconds * 1000)
    }
    return present
  }

  announce(itemEventType: string, item: ItemInstance): void {
    const { positionX, positionY } = item.movement.now
    this.#parts.events.emit('ItemEvent', {
      itemEventType,
      itemInstanceID: item.instanceID,
      itemFileName: item.file.fileName,
      itemPosition: { x: positionX, y: positionY },
    })
  }

  sessionEnded(session: Session): void {
    this.remove(this.all.filter(item => item.loadedBy?.leavesWithIt && item.loadedBy.session === session))
  }

  /** Saves the items that are pinned to the model, and removes them. They return with the model. */
  leaveWith(model: LoadedModel): void {
    const pinned = this.all.filter(item => item.pin)
    // Must come before the removal: `savePinnedTo` leaves out items that are leaving, so it would
    // find none afterwards.
    this.savePinnedTo(model)
    this.remove(pinned, 0)
  }

  savePinnedTo(model: LoadedModel): void {
    const { folder, settings } = this.#parts
    const file = path.join(model.entry.folder, PINNED_ITEMS_FILE)
    const saved = folder.read(file, sceneFileTemplate) ?? shaped({}, sceneFileTemplate)
    const pinned = this.all.filter(item => item.pin && !item.leaving)
    // Writes nothing if there was nothing before either. If the file still lists items, it is
    // saved with an empty list, or else items unpinned since then would come back with the model.
    if (pinned.length === 0 && saved.Items.length === 0) return
    const metadata = {
      LastSavedVTubeStudioVersion: settings.version,
      LastSavedPlatform: 'Steam',
      TotalSaveCount: saved.FileMetadata.TotalSaveCount + 1,
    }
    folder.save(file, { ...saved, FileMetadata: metadata, Items: pinned.map(item => layerOf(item, model)) })
  }

  comeBackWith(model: LoadedModel): void {
    const saved = this.#parts.folder.read(path.join(model.entry.folder, PINNED_ITEMS_FILE), sceneFileTemplate)
    // The names of scene and group are taken from the layer, so a returning item still belongs to
    // the scene it was loaded with.
    for (const layer of saved?.Items ?? []) this.addLayer(layer, { sceneName: layer.Scene, groupName: layer.Group })
  }

  /** Adds an item from a scene file. Silently skips missing files, and items pinned to other models. */
  addLayer(layer: ItemLayer, scene: SceneNames): void {
    // Web items have no file to look up, so an entry is made for them. Its frame count of -1 makes
    // `layerOf` save them as not animated.
    const file = layer.IsWeb
      ? { fileName: layer.ItemFileName || layer.ItemName, type: this.#parts.settings.webItemType, frameCount: -1 }
      : this.#parts.files.find(layer.ItemFileName)
    const pin = layer.IsPinned ? { modelID: layer.PinnedModel_InternalID, artMeshID: layer.PinnedTo } : null
    if (!file || this.isFull || (pin && !this.#canPinTo(pin))) return
    this.add({
      file,
      placement: { ...fromStage(layer.Position), size: layer.Size, rotation: turnedRound(layer.Rotation) },
      order: layer.Order,
      fadeTime: layer.FadeTime,
      smoothing: layer.Smoothing,
      censored: layer.IsCensored,
      flipped: layer.IsFlipped,
      locked: layer.IsLocked,
      pin,
      ...scene,
      loadedBy: null,
    })
  }

  /**
   * The right model must be loaded and must have the art mesh, so a pin to a mesh that it lacks
   * fails as well.
   */
  #canPinTo({ modelID, artMeshID }: Pin): boolean {
    const model = this.#parts.models.current
    return model?.entry.id === modelID && model.live2d.artMeshes.some(artMesh => artMesh.id === artMeshID)
  }

  #forget(item: ItemInstance): void {
    // Deleted first, so whoever handles the event no longer finds the item in the list.
    this.#instances.delete(item.instanceID)
    this.announce('Removed', item)
  }
}

function layerOf(item: ItemInstance, model: LoadedModel): UnknownRecord {
  const { fileName, type } = item.file
  const placement = item.movement.now
  // Sets only what is known of the item; `shaped` gets the template for the remaining members.
  const known: Partial<ItemLayer> = {
    ItemName: fileName,
    ItemFileName: fileName,
    ItemInstanceUUID: item.instanceID,
    IsAnimated: item.file.frameCount > 0,
    IsVideo: /\.(mp4|webm)$/i.test(fileName),
    IsModel: type === 'Live2D',
    IsCensored: item.censored,
    IsFlipped: item.flipped,
    IsLocked: item.locked,
    Smoothing: item.smoothing,
    Order: item.order,
    IsPinned: true,
    PinnedTo: item.pin?.artMeshID ?? '',
    PinnedModel_Live2D: model.file.FileReferences.Model,
    PinnedModel_VTS: model.entry.fileName,
    PinnedModel_InternalID: model.entry.id,
    Size: placement.size,
    Rotation: turnedRound(placement.rotation),
    Position: toStage(placement),
    Group: item.groupName,
    Scene: item.sceneName,
    AssetType: type === 'AnimationFolder' ? 3 : 0,
    FromWorkshop: fileName.startsWith('workshop_'),
    FromAPI: item.loadedBy !== null,
    FadeTime: item.fadeTime,
    Plugin: item.loadedBy?.session.plugin?.name ?? '',
  }
  return shaped(known, itemLayerTemplate)
}
