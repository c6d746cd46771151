/*
 * Finds the item scenes of a preset that need adjusting and turns their layers into rows for the
 * editor. Each dependency is filtered by domain, completeness and the presence of a web page. The
 * identity of a scene that passes is hashed into a key, which names its storage entry and marks
 * its rows, so that edits can be traced back to the scene. Missing or malformed members of a layer
 * become empty texts, zeros or false.
 */
import { firstFilledText, recordOf, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { type ItemSceneConfig, ItemSceneConfigProtocol } from '../../control-panel/items/scenes/scene-config.ts'
import type { SceneEditorItem } from '../../control-panel/items/scenes/scene-rows.ts'
import { dependenciesOf } from '../dependencies.ts'
import { simpleHash } from '../simple-hash.ts'

/** An item scene of a preset that the user can adjust to their screen. */
export interface ItemSceneCalibrationTarget {
  readonly identity: SceneIdentity
  /**
   * A hash of the identity. It changes with any member of it, so a new digest also leads to a new
   * storage key.
   */
  readonly targetKey: string
  readonly storageKey: string
  readonly title: string
  readonly config: ItemSceneConfig
  /** One row for each layer. */
  readonly rows: readonly SceneEditorItem[]
}

/**
 * Identifies the scene to which saved changes belong. A new version of the scene has another identity. The order of the
 * members counts, since stored records are compared as JSON.
 */
export interface SceneIdentity {
  readonly packageId: string
  readonly livePresetId: string
  readonly assetId: string
  readonly templateSha256: string
}

/** Returns the preset's item scenes that show web pages. Other scenes fit any screen without adjustment. */
export function itemSceneCalibrationTargets(preset: LivePresetSummary): readonly ItemSceneCalibrationTarget[] {
  const { packageId, livePresetId } = preset
  return dependenciesOf(preset).flatMap(({ asset, listed }) => {
    if (firstFilledText(asset.domain).toLowerCase() !== 'itemscenes') return []
    const config = ItemSceneConfigProtocol.normalize({ itemSceneConfig: asset.configData || listed.configData })
    const template = recordOf(config?.template)
    const layers = recordOf(template.scene).Items
    const assetId = firstFilledText(asset.assetId, listed.assetId)
    const templateSha256 = firstFilledText(template.templateSha256)
    // Asset id and digest must be filled, since both are part of the identity that tells stored
    // changes apart.
    const isComplete = Array.isArray(layers) && Array.isArray(template.bindings) && assetId && templateSha256
    // One web page is enough to include the scene, and then its other layers get rows too.
    if (!config || !isComplete || !layers.some(layer => recordOf(layer).IsWeb === true)) return []
    const identity = { packageId, livePresetId, assetId, templateSha256 }
    const targetKey = simpleHash(JSON.stringify(identity))
    return {
      identity,
      targetKey,
      storageKey: `live_preset_item_scene_calibration_v1:${targetKey}`,
      title: firstFilledText(asset.title, listed.title, template.sourceSceneName, assetId),
      config,
      rows: layers.map((layer, index) => rowOf(recordOf(layer), index, template.bindings, targetKey)),
    }
  })
}

function rowOf(layer: UnknownRecord, index: number, bindings: unknown, targetKey: string): SceneEditorItem {
  // Bindings belong to layers by position. If the list is shorter than the layers, the rest get
  // ids from their index, such as item_0001 for index 1.
  const binding = recordOf(Array.isArray(bindings) ? bindings[index] : null)
  const position = recordOf(layer.Position)
  // Muted and interactable depend on this as well, so they are false for ordinary items whatever
  // the layer says.
  const isWeb = layer.IsWeb === true
  return {
    targetKey,
    index,
    bindingId: firstFilledText(binding.bindingId) || `item_${String(index).padStart(4, '0')}`,
    name: nameOf(layer),
    isWeb,
    positionX: Number(position.x) || 0,
    positionY: Number(position.y) || 0,
    size: Number(layer.Size) || 0,
    rotation: Number(layer.Rotation) || 0,
    order: Number(layer.Order) || 0,
    locked: layer.IsLocked === true,
    pinned: isPinned(layer),
    pinnedModel: firstFilledText(layer.PinnedModel_Live2D, layer.PinnedModel_VTS),
    pinnedArtMesh: firstFilledText(layer.PinnedTo, layer.WithinModelPin_ArtMeshID),
    muted: isWeb && layer.WebItemMuted === true,
    interactable: isWeb && layer.WebItemInteractable === true,
  }
}

/** Returns the layer's name. Web pages are named after their file. */
function nameOf({ IsWeb, WebItemURL, ItemName, ItemFileName }: UnknownRecord): string {
  const file = IsWeb === true ? textOf(WebItemURL).replaceAll('\\', '/').split('/').at(-1) : ''
  return decoded(file ?? '').trim() || firstFilledText(ItemName, ItemFileName)
}

function decoded(name: string): string {
  try {
    // Throws on a malformed escape, as in 100%.html. The empty result makes the caller use the
    // item's own name instead.
    return decodeURIComponent(name)
  } catch {
    return ''
  }
}

function isPinned(layer: UnknownRecord): boolean {
  const { IsPinned, PinnedTo, PinnedModel_InternalID, WithinModelPin_On, WithinModelPin_BackOn } = layer
  const flags = [IsPinned, WithinModelPin_On, WithinModelPin_BackOn]
  // A filled pin target counts even without a flag, so a layer with PinnedTo: 'Hand' is pinned.
  return flags.includes(true) || firstFilledText(PinnedTo, PinnedModel_InternalID) !== ''
}

export function livePresetNeedsItemCalibration(preset: LivePresetSummary): boolean {
  return itemSceneCalibrationTargets(preset).length > 0
}
