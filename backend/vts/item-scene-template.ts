import { createHash } from 'node:crypto'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { isInside, isPlainFileName } from '../../platform/files.ts'
import { isRecord, recordsIn, textOf, type UnknownRecord } from '../../shared/records.ts'
import { isWebPage, withoutWebPages } from '../../shared/web-pages.ts'
import { outsideItems } from './item-scene-sources.ts'

/** The only VTube Studio version whose scene files are supported. */
export const sceneVersion = '1.35.10'

const templateSchema = 'tvr_vts_item_scene_template_v1'

/**
 * A saved item scene without ids and paths, and with one binding for each layer. Only the addresses of its pages can
 * contain secrets: see `withoutWebPages`.
 */
export interface SceneTemplate {
  readonly schema: typeof templateSchema
  readonly schemaVersion: 1
  readonly sourceVtsVersion: string
  readonly sourceSceneName: string
  readonly hasModelSpecificItems: boolean
  readonly scene: { readonly Items: readonly UnknownRecord[] }
  readonly bindings: readonly TemplateBinding[]
  readonly templateSha256: string
}

export interface TemplateBinding {
  readonly bindingId: string
  readonly isPinned: boolean
  readonly targetModelID?: string
  readonly targetModelName?: string
}

/** What a layer shows: a file, relative to the Items folder, or a web address, which can't be packed. */
export type LayerSource = { readonly file: string } | { readonly address: string }

/** Returns the layers of a scene file. Throws with a text that the panel recognises. */
export function layersOf(content: unknown): readonly UnknownRecord[] {
  if (!isRecord(content)) throw new Error('Item Scene root must be an object')
  const version = isRecord(content.FileMetadata) ? textOf(content.FileMetadata.LastSavedVTubeStudioVersion) : ''
  if (version !== sceneVersion) throw new Error(`unsupported Item Scene file version ${version || '(none)'}`)
  const layers = recordsIn(content.Items)
  if (layers.length === 0) throw new Error('Item Scene must contain at least one item')
  return layers
}

export function templateOf(sceneName: string, layers: readonly UnknownRecord[]): SceneTemplate {
  // Private pages and parameters never leave this computer. A scene that comes back without them is still the same one
  const shareable = contentOf(sceneName, withoutWebPages(layers, []))
  const templateSha256 = createHash('sha256').update(JSON.stringify(shareable)).digest('hex')
  return { ...contentOf(sceneName, layers), templateSha256 }
}

function contentOf(sceneName: string, layers: readonly UnknownRecord[]): Omit<SceneTemplate, 'templateSha256'> {
  const bindings = layers.map(bindingOf)
  return {
    schema: templateSchema,
    schemaVersion: 1,
    sourceVtsVersion: sceneVersion,
    sourceSceneName: sceneName,
    hasModelSpecificItems: bindings.some(binding => binding.isPinned),
    scene: { Items: layers.map(portableLayer) },
    bindings,
  }
}

/** Returns what a layer shows. Throws for a file outside the Items folder. */
export function sourceOf(layer: UnknownRecord, itemsFolder: string): LayerSource {
  if (layer.IsWeb !== true) {
    const file = textOf(layer.ItemFileName)
    if (file !== '' && !isPlainFileName(file)) throw outsideItems()
    return { file }
  }
  const address = textOf(layer.WebItemURL)
  if (/^https?:/i.test(address)) return { address }
  const file = path.resolve(itemsFolder, localPath(address))
  if (!isInside(itemsFolder, file)) throw outsideItems()
  return { file: path.relative(itemsFolder, file).replaceAll('\\', '/') }
}

export function isPinned(layer: UnknownRecord): boolean {
  return (
    layer.IsPinned === true ||
    layer.WithinModelPin_On === true ||
    layer.WithinModelPin_BackOn === true ||
    textOf(layer.PinnedTo).trim() !== '' ||
    textOf(layer.PinnedModel_InternalID).trim() !== ''
  )
}

export function unpinned(layer: UnknownRecord): UnknownRecord {
  const free: UnknownRecord = {
    IsPinned: false,
    PinnedTo: '',
    PinnedModel_Live2D: '',
    PinnedModel_VTS: '',
    PinnedModel_InternalID: '',
    WithinModelPin_On: false,
    WithinModelPin_BackOn: false,
  }
  return { ...layer, ...Object.fromEntries(Object.entries(free).filter(([member]) => member in layer)) }
}

function bindingOf(layer: UnknownRecord, index: number): TemplateBinding {
  const bindingId = `item_${String(index).padStart(4, '0')}`
  if (!isPinned(layer)) return { bindingId, isPinned: false }
  const modelName = textOf(layer.PinnedModel_VTS).replace(/\.vtube\.json$/, '') || textOf(layer.PinnedModel_Live2D)
  return {
    bindingId,
    isPinned: true,
    targetModelID: textOf(layer.PinnedModel_InternalID),
    targetModelName: modelName,
  }
}

function portableLayer(layer: UnknownRecord): UnknownRecord {
  const { ItemInstanceUUID, ItemObjectInScene, ...portable } = layer
  const isLocal = layer.IsWeb === true && !isWebPage(layer)
  // Remove the folder, but keep the parameters: the user's own shows need them
  const named = isLocal ? { WebItemURL: textOf(layer.WebItemURL).replace(/^[^?#]*[\\/]/, '') } : {}
  return { ...portable, ...named, Scene: '', Group: '' }
}

function localPath(address: string): string {
  try {
    return address.startsWith('file:') ? fileURLToPath(address) : address
  } catch {
    return '..'
  }
}
