/*
 * Packs an item scene as one generated record plus a record for each file or web page that it
 * shows. The scene is normalized first, then its dependencies are resolved into parts, which hold
 * the ids, hashes and file names. The scene's bindings and the parts' own records are both made
 * from these same parts, so a binding's `assetId` matches the asset that it points to. Everything
 * here is packed as plain.
 */
import {
  filledText,
  firstFilledText,
  isRecord,
  recordOf,
  type UnknownRecord,
} from '../../../../../../shared/records.ts'
import { sceneSlot } from '../../../../../../shared/scene-slot.ts'
import { plainCopy } from '../../../../services/stored-record.ts'
import { type ItemSceneConfig, ItemSceneConfigProtocol } from '../../items/scenes/scene-config.ts'
import { livePresetAssetId } from '../ids/asset-ids.ts'
import { itemSceneDependencyDomain } from '../ids/domains.ts'
import {
  itemSceneDependencies,
  itemSceneDependencyAssetId,
  itemSceneRuntimeFileName,
  pathOf,
  resourceContentSha,
} from '../ids/scene-parts.ts'
import type { UsedResource } from '../ids/used-resource.ts'
import { type AssetPair, type PackageAsset, packageAsset } from './package-asset.ts'

/** Returns an item scene and all files that it shows. Empty if the scene can't be read, or shows no files. */
export function buildItemSceneAssetRecords(resource: UsedResource): readonly AssetPair[] {
  const scene = sceneOf(resource)
  if (!scene) return []
  // A dependency without a binding id is skipped, since nothing in the scene could refer to it.
  const parts = itemSceneDependencies(resource)
    .filter(({ bindingId }) => firstFilledText(bindingId) !== '')
    .map(part => scenePart(resource, part))
  if (parts.length === 0) return []
  // The scene comes first, followed by its files in the order of the dependencies.
  return [sceneRecord(resource, scene, parts), ...parts.map(partRecord)]
}

function sceneOf(resource: UsedResource): ItemSceneConfig | null {
  const [raw, meta] = [recordOf(resource.raw), recordOf(resource.meta)]
  // The template comes from the `raw` record. Dependencies in `raw` win over those on the
  // resource, which count only if `raw.dependencies` is null or undefined; an empty list there
  // still wins.
  return ItemSceneConfigProtocol.normalize(resource.params, {
    itemSceneTemplate: raw.portableTemplate,
    itemSceneBindings: raw.dependencies ?? resource.dependencies,
    targetModelID: meta.targetModelID,
    targetModelName: meta.targetModelName,
    optionalCapability: resource.optionalCapability ?? meta.optionalCapability,
  })
}

/**
 * What is worked out once for a dependency, and then used for both its binding and its own asset.
 */
interface ScenePart {
  readonly part: UnknownRecord
  readonly assetId: string
  readonly isWeb: boolean
  readonly contentSha256: string
  /** Empty for a web page, which has a folder of its own. */
  readonly runtimeFileName: string
  /** Name of the page's HTML file. Empty for other files. */
  readonly entry: string
}

function scenePart(resource: UsedResource, part: UnknownRecord): ScenePart {
  const assetId = itemSceneDependencyAssetId(resource, part)
  const isWeb = itemSceneDependencyDomain(part) === 'webCompositions'
  // The manifest's entry wins, then the part's own, then the last piece of its path:
  // `ui/page/index.html` gives `index.html`. The result is used for web pages only.
  const entry = filledText(recordOf(part.contentManifest).entry, part.entry, pathOf(part).split('/').at(-1))
  return {
    part,
    assetId,
    isWeb,
    contentSha256: resourceContentSha(resource, part),
    runtimeFileName: isWeb ? '' : itemSceneRuntimeFileName(resource, part, assetId),
    entry: isWeb ? entry : '',
  }
}

function sceneRecord(resource: UsedResource, scene: ItemSceneConfig, parts: readonly ScenePart[]): AssetPair {
  const assetId = livePresetAssetId(resource)
  const raw = recordOf(resource.raw)
  // The payload path and the file names are made from the asset's id and not from the title, so
  // two scenes with the same title don't collide.
  const asset = packageAsset({
    assetId,
    domain: 'itemScenes',
    title: filledText(resource.name, raw.name, raw.fileName, assetId),
    path: `payload/itemScenes/${assetId}.json`,
    originalName: `${assetId}.itemscene.json`,
    runtimeProtection: 'plain',
    configData: portableScene(scene, filledText(scene.template.templateSha256, raw.templateSha256), parts),
  })
  // There is no source path: the scene's content is in `data`, and the `true` allows the backend
  // to generate the payload from it.
  return pairOf(asset, { fileName: `${assetId}.json` }, true)
}

/** Returns the scene in the form that streamers' launchers play. They add the paths of its files themselves. */
function portableScene(scene: ItemSceneConfig, templateSha256: string, parts: readonly ScenePart[]): UnknownRecord {
  const { template, optionalCapability, targetModelID, targetModelName, includeModelSpecific } = scene
  // The bindings keep the order of the parts. A binding without a kind counts as `native_item`,
  // and missing flags become `false`.
  return {
    type: 'itemScene',
    schema: 'tvr_item_scene_runtime_v1',
    template: plainCopy(template),
    templateSha256,
    bindings: parts.map(({ part, assetId, contentSha256, runtimeFileName, entry }) => ({
      bindingId: filledText(part.bindingId),
      assetId,
      kind: filledText(part.kind) || 'native_item',
      sourceRelativePath: filledText(part.sourceRelativePath),
      sourceIsDirectory: Boolean(part.sourceIsDirectory),
      contentSha256,
      isPinned: Boolean(part.isPinned),
      runtimeFileName,
      entry,
    })),
    runtimeSceneName: sceneSlot.name,
    runtimeSceneGroup: sceneSlot.group,
    optionalCapability,
    targetModelID,
    targetModelName,
    includeModelSpecific,
  }
}

function partRecord(scenePart: ScenePart): AssetPair {
  const { part, assetId, isWeb } = scenePart
  // The asset's id stands in if the part has no relative path, so that the title and the original
  // name have a value to fall back on.
  const relativePath = filledText(part.sourceRelativePath, assetId)
  const domain = itemSceneDependencyDomain(part)
  const asset = packageAsset({
    assetId,
    domain,
    title: filledText(part.itemName, relativePath),
    path: `payload/${domain}/${assetId}${extensionOf(part, isWeb)}`,
    originalName: relativePath,
    runtimeProtection: 'plain',
    configData: isWeb ? pageConfig(scenePart) : fileConfig(scenePart),
  })
  // Unlike a scene, a part must come from a real file or folder, so generating its payload isn't
  // allowed.
  return pairOf(asset, { fileName: relativePath, sourcePath: sourceOf(scenePart) }, false)
}

/**
 * Returns the path of the file, or of a web page's folder. Files from an earlier package are where its scene plays
 * them.
 */
function sourceOf({ part, isWeb, entry }: ScenePart): string {
  const runtimePath = filledText(part.runtimePath)
  if (!isWeb) return filledText(part.sourcePath, runtimePath)
  // The runtime path of a page points to its HTML file, so the entry and the slash before it are
  // cut off. With the entry `index.html`, 11 characters go, and `scenes/page/index.html` becomes
  // `scenes/page`.
  return filledText(part.compositionRootPath, part.sourcePath, runtimePath.slice(0, -entry.length - 1))
}

/** Returns the extension in the package. Web pages and folders are packed as archives. */
function extensionOf(part: UnknownRecord, isWeb: boolean): string {
  if (isWeb || part.sourceIsDirectory) return '.zip'
  // Takes the text from the last dot of the file's name: `props/hat.v2.png` gives `.png`. A dot in
  // a folder's name doesn't count, so `my.props/hat` has no extension and gets `.dat`.
  return /\.[^./]*$/.exec(pathOf(part))?.[0] ?? '.dat'
}

/**
 * A page's settings carry the entry to open, where a file's settings carry the runtime file name
 * and whether it is a folder.
 */
function pageConfig({ part, entry, contentSha256 }: ScenePart): UnknownRecord {
  return {
    type: 'webComposition',
    entry,
    contentManifest: manifestOf(part),
    contentSha256,
    bindingId: filledText(part.bindingId),
    sourceRelativePath: filledText(part.sourceRelativePath),
  }
}

function fileConfig({ part, contentSha256, runtimeFileName }: ScenePart): UnknownRecord {
  return {
    type: 'itemSceneBinding',
    bindingId: filledText(part.bindingId),
    sourceRelativePath: filledText(part.sourceRelativePath),
    contentSha256,
    contentManifest: manifestOf(part),
    runtimeFileName,
    sourceIsDirectory: Boolean(part.sourceIsDirectory),
  }
}

/**
 * Anything that isn't a record becomes null, so a reader of the settings has to handle a missing
 * manifest.
 */
function manifestOf({ contentManifest }: UnknownRecord): UnknownRecord | null {
  return isRecord(contentManifest) ? plainCopy(contentManifest) : null
}

function pairOf(
  asset: PackageAsset,
  source: { readonly fileName: string; readonly sourcePath?: string },
  allowGeneratedPayload: boolean,
): AssetPair {
  const { assetId, domain, title, configData, runtimeProtection, protection, payload } = asset
  // The scene's or part's own source members are spread in here, and `data` repeats the manifest
  // entry's `configData`, so both halves of the pair hold the same settings.
  const described = { assetId, id: assetId, domain, name: title, ...source, data: configData, allowGeneratedPayload }
  return { asset, exportAsset: { ...described, runtimeProtection, protection, payload } }
}
