/*
 * Turns an item scene saved in the installation into a step for a package draft. Each file that
 * the scene depends on becomes an asset, and the scene's settings link the bindings of its
 * template to those assets. The step itself holds just the scene's asset, so the caller has to add
 * the returned files to the package as well.
 */
import type { Installation } from '../../../backend/vts/installation.ts'
import { readSavedScenes, type SavedScene } from '../../../backend/vts/item-scene-library.ts'
import { sceneSlot } from '../../../shared/scene-slot.ts'
import type { AssetDraft, StepDraft } from './package-draft.ts'

/** Returns a step that shows a saved item scene, and the files of that scene. */
export async function sceneStep(
  installation: Installation,
  sceneKey: string,
  from: number,
): Promise<{ readonly step: StepDraft; readonly files: readonly AssetDraft[] }> {
  const scene = (await readSavedScenes(installation, true)).find(saved => saved.sceneKey === sceneKey)
  // Fails for an unknown key as well as for a scene without a portable template, as the step can't
  // be built without one.
  if (!scene?.portableTemplate) throw new Error(`The sample scene ${sceneKey} cannot be used`)
  const files = scene.dependencies.map(bindingAsset)
  // The assets don't carry the kind, so it is looked up again by binding id.
  const kindOf = new Map(scene.dependencies.map(({ bindingId, kind }) => [bindingId, kind]))
  const config = {
    type: 'itemScene',
    schema: 'tvr_item_scene_runtime_v1',
    template: scene.portableTemplate,
    templateSha256: scene.templateSha256,
    bindings: files.map(({ assetId, configData }) => ({
      ...configData,
      assetId,
      kind: kindOf.get(String(configData?.bindingId)),
    })),
    runtimeSceneName: sceneSlot.name,
    runtimeSceneGroup: sceneSlot.group,
    optionalCapability: 'vts_item_scene_1_35_10',
    targetModelID: '',
    targetModelName: '',
    includeModelSpecific: true,
  }
  // Derived from the template's hash, so the same template gives the same id.
  const assetId = `itemscenes_${scene.templateSha256.slice(0, 16)}`
  // Has no `file`, which makes `exportRecord` allow a payload generated from the settings.
  const asset = {
    assetId,
    domain: 'itemScenes',
    title: scene.name,
    configData: config,
    payloadPath: `payload/itemScenes/${assetId}.json`,
  }
  const params = { itemSceneAssetId: assetId, itemSceneConfig: config }
  return { step: { moduleId: 'items', type: 'itemScene', targetId: sceneKey, asset, from, params }, files }
}

function bindingAsset(dependency: SavedScene['dependencies'][number]): AssetDraft {
  const { bindingId, sourceRelativePath, sourceIsDirectory, sourcePath, contentSha256, itemName } = dependency
  const { compositionRootPath, contentManifest } = dependency
  // A composition is packed as a zip from its root folder; other dependencies go in as a single
  // picture.
  if (compositionRootPath && contentManifest) {
    const assetId = `webcompositions_${contentSha256.slice(0, 62)}`
    return {
      assetId,
      domain: 'webCompositions',
      title: itemName,
      file: compositionRootPath,
      payloadPath: `payload/webCompositions/${assetId}.zip`,
      configData: { type: 'webComposition', bindingId, entry: contentManifest.entry, contentManifest },
    }
  }
  const assetId = `items_content_png_${contentSha256.slice(0, 62)}`
  // The runtime name cuts its first part to 44 characters: 10 of `TVR_SCENE_`, 18 of
  // `items_content_png_` and 16 of the hash.
  return {
    assetId,
    domain: 'items',
    title: itemName,
    file: sourcePath,
    payloadPath: `payload/items/${assetId}.png`,
    configData: {
      type: 'itemSceneBinding',
      bindingId,
      sourceRelativePath,
      contentSha256,
      contentManifest: null,
      runtimeFileName: `${`TVR_SCENE_${assetId}`.slice(0, 44)}_${sourceRelativePath}`,
      sourceIsDirectory,
    },
  }
}
