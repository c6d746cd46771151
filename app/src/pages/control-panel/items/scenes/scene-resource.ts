/*
 * Builds the resource object for one saved scene by copying its template, reducing its bindings to
 * a fixed set of fields and passing both through `ItemSceneConfigProtocol.normalize`. The model
 * found by `targetOf` goes into that call and into `meta`.
 */
import type { ItemSceneRecord } from '../../../../../bridge/control-panel.ts'
import type { TabResource } from '../../resource.ts'
import { ItemSceneConfigProtocol } from './scene-config.ts'

/** Describes a saved scene for workflows, shortcuts and packages, with everything needed to show it. */
export function sceneResource(scene: ItemSceneRecord): TabResource {
  const { sceneKey, name, fileName, publishable, optionalCapability } = scene
  // A deep copy, so changes to the template in `params` don't reach the scene record. `raw` is
  // only a shallow copy and still shares its nested objects with the record.
  const itemSceneTemplate = structuredClone(scene.portableTemplate)
  const itemSceneBindings = scene.dependencies.map(binding => ({
    bindingId: binding.bindingId,
    kind: binding.kind,
    sourceRelativePath: binding.sourceRelativePath,
    contentSha256: binding.contentSha256,
    isPinned: binding.isPinned,
  }))
  const target = targetOf(scene)
  // Earlier versions only read this pair, not `itemSceneConfig`
  const pair = { itemSceneTemplate, itemSceneBindings, includeModelSpecific: true }
  const itemSceneConfig = ItemSceneConfigProtocol.normalize(pair, { ...target, allowSourceRelativeBindings: true })
  return {
    id: sceneKey,
    type: 'itemScene',
    moduleId: 'items',
    moduleLabel: '挂件场景',
    name: name || fileName,
    canTrigger: publishable,
    canFolderRun: false,
    resourceKind: 'special',
    source: 'vts-item-scene',
    sceneKey,
    optionalCapability,
    params: { itemSceneConfig, ...pair },
    meta: { optionalCapability, ...target, source: 'vts-item-scene', sceneKey },
    raw: { ...scene },
  }
}

/** Returns the model that layers of the scene are pinned to, if known. */
function targetOf({ portableTemplate }: ItemSceneRecord): {
  readonly targetModelID?: string
  readonly targetModelName?: string
} {
  // Without a template or bindings, both searches find nothing and the result is an empty object.
  // Id and name are searched separately, so a name is found even if only a later binding carries
  // it.
  const bindings = portableTemplate?.bindings ?? []
  const targetModelID = bindings.find(binding => binding.targetModelID)?.targetModelID
  const targetModelName = bindings.find(binding => binding.targetModelName)?.targetModelName
  // Leaves out unknown members instead of setting them to undefined, so spreading the result adds
  // no empty keys.
  return { ...(targetModelID ? { targetModelID } : {}), ...(targetModelName ? { targetModelName } : {}) }
}
