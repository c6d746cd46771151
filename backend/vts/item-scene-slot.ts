import { randomBytes } from 'node:crypto'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { isPlainFileName } from '../../platform/files.ts'
import { isRecord, recordsIn, textOf, type UnknownRecord } from '../../shared/records.ts'
import { sceneSlot } from '../../shared/scene-slot.ts'
import { parametersOf } from '../../shared/web-pages.ts'
import { isPinned, sceneVersion, unpinned } from './item-scene-template.ts'

/** The content that is written to the file of the launcher's own item scene. */
export interface SlotContent {
  readonly scene: { readonly Items: readonly UnknownRecord[] } & UnknownRecord
  /** Files that the layers show, relative to the Items folder. */
  readonly files: readonly string[]
  /** Layers that were pinned to another model. They are loaded without their pin. */
  readonly downgraded: readonly { readonly bindingId: string; readonly itemName: string }[]
}

/**
 * Builds the launcher's item scene from a stored configuration. Throws when the configuration is inconsistent or needs
 * a file outside the Items folder.
 */
export function sceneToShow(
  config: unknown,
  includeModelSpecific: boolean,
  modelID: string,
  itemsFolder: string,
): SlotContent {
  const layers = layersIn(config, itemsFolder)
  if (layers.length === 0) throw new Error('The scene has no layer')
  const wanted = layers.filter(({ layer }) => includeModelSpecific || !isPinned(layer))
  const shown = wanted.map(({ bindingId, layer, override, file }) => {
    const own = overridden(layer, override)
    const isForeign = isPinned(own) && textOf(own.PinnedModel_InternalID) !== modelID
    return { bindingId, file, isForeign, layer: isForeign ? unpinned(own) : own }
  })
  return {
    files: shown.map(({ file }) => file).filter(file => file !== null),
    downgraded: shown
      .filter(({ isForeign }) => isForeign)
      .map(({ bindingId, layer }) => ({ bindingId, itemName: textOf(layer.ItemName) })),
    scene: {
      FileMetadata: { LastSavedVTubeStudioVersion: sceneVersion, LastSavedPlatform: 'Steam', TotalSaveCount: 1 },
      SceneName: sceneSlot.name,
      SceneGroupName: sceneSlot.group,
      SceneModel: '',
      SceneID: newID(),
      Items: shown.map(({ layer, file }) => ({
        ...layer,
        // A web page has no file. A stranger's scene could name one on another computer, where Windows would sign in
        ...(layer.IsWeb === true && !isPlainFileName(textOf(layer.ItemFileName)) && { ItemFileName: '' }),
        ...(file === null ? {} : source(layer, file, itemsFolder)),
        ItemInstanceUUID: newID(),
        Scene: sceneSlot.name,
        Group: sceneSlot.group,
      })),
    },
  }
}

interface RequestedLayer {
  readonly bindingId: string
  readonly layer: UnknownRecord
  /** The layer's file, relative to the Items folder; null for a web page. */
  readonly file: string | null
  /** What the user has changed in this layer, such as its position. */
  readonly override: UnknownRecord | undefined
}

function layersIn(config: unknown, itemsFolder: string): readonly RequestedLayer[] {
  if (!isRecord(config) || !isRecord(config.template)) throw new Error('The scene has no template')
  const { template } = config
  const layers = isRecord(template.scene) ? recordsIn(template.scene.Items) : []
  const descriptors = recordsIn(template.bindings)
  if (textOf(template.sourceVtsVersion).trim() !== sceneVersion) throw new Error('The scene is of another version')
  if (layers.length !== descriptors.length) throw new Error('Layers and bindings do not match')
  const bindings = byBindingId(config.bindings)
  const overrides = byBindingId(isRecord(config.itemOverrides) ? config.itemOverrides.items : [])
  return layers.map((layer, index) => {
    const bindingId = textOf(descriptors[index]?.bindingId).trim()
    const binding = bindings.get(bindingId)
    if (!binding) throw new Error(`Layer ${index + 1} has no binding`)
    const file = boundFile(layer, binding, config.allowSourceRelativeBindings === true, itemsFolder)
    return { bindingId, layer, file, override: overrides.get(bindingId) }
  })
}

/**
 * Returns the file of a layer. Packages say where it was installed; scenes from this computer give its path in the
 * Items folder.
 */
function boundFile(
  layer: UnknownRecord,
  binding: UnknownRecord,
  bySource: boolean,
  itemsFolder: string,
): string | null {
  const installed = textOf(binding.runtimePath) || textOf(binding.runtimeFileName)
  const named = installed || (bySource ? textOf(binding.sourceRelativePath) : '')
  const isPage = layer.IsWeb === true && /^https?:/i.test(textOf(layer.WebItemURL))
  if (named === '' && bySource && isPage) return null
  const relative = path.isAbsolute(named) ? path.relative(itemsFolder, named) : named
  const parts = relative.split(/[\\/]/)
  const mayLieDeeper = layer.IsWeb === true
  if (parts.every(isPlainFileName) && (mayLieDeeper || parts.length === 1)) return parts.join('/')
  throw new Error('A file of the scene does not lie in the Items folder')
}

function source(layer: UnknownRecord, file: string, itemsFolder: string): UnknownRecord {
  if (layer.IsWeb === true) {
    const address = pathToFileURL(path.join(itemsFolder, file)).href
    return { WebItemURL: address + parametersOf(textOf(layer.WebItemURL)) }
  }
  // VTube Studio may take other values than `true` for true, and would open a web page from the scene's author
  const noPage = 'WebItemURL' in layer ? { IsWeb: false, WebItemURL: '' } : {}
  return { ItemName: file, ItemFileName: file, ...noPage }
}

export function overridden(layer: UnknownRecord, override: UnknownRecord | undefined): UnknownRecord {
  if (!override) return layer
  const number = (value: unknown, otherwise: unknown) => (Number.isFinite(value) ? value : otherwise)
  const flag = (value: unknown, otherwise: unknown) => (typeof value === 'boolean' ? value : otherwise)
  const position = isRecord(layer.Position) ? layer.Position : {}
  const web = {
    WebItemMuted: flag(override.muted, layer.WebItemMuted),
    WebItemInteractable: flag(override.interactable, layer.WebItemInteractable),
  }
  return {
    ...(override.unpinFromModel === true ? unpinned(layer) : layer),
    Position: { ...position, x: number(override.positionX, position.x), y: number(override.positionY, position.y) },
    Size: number(override.size, layer.Size),
    Rotation: number(override.rotation, layer.Rotation),
    Order: number(override.order, layer.Order),
    IsLocked: flag(override.locked, layer.IsLocked),
    ...(layer.IsWeb === true ? web : {}),
  }
}

function byBindingId(records: unknown): ReadonlyMap<string, UnknownRecord> {
  return new Map(recordsIn(records).map(record => [textOf(record.bindingId).trim(), record]))
}

function newID(): string {
  return randomBytes(16).toString('hex')
}
