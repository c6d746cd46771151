import type { ItemSceneRecord } from '../../../../../bridge/control-panel.ts'
import type { TabResource } from '../../resource.ts'
import { ItemSceneConfigProtocol } from './scene-config.ts'

/** A saved scene as workflows, key bindings and packages take it along, with all that it needs to be shown. */
export function sceneResource(scene: ItemSceneRecord): TabResource {
  const { sceneKey, name, fileName, publishable, optionalCapability } = scene
  const itemSceneTemplate = structuredClone(scene.portableTemplate)
  const itemSceneBindings = scene.dependencies.map(binding => ({
    bindingId: binding.bindingId,
    kind: binding.kind,
    sourceRelativePath: binding.sourceRelativePath,
    contentSha256: binding.contentSha256,
    isPinned: binding.isPinned,
  }))
  const target = targetOf(scene)
  // Older workflows and shares know only the pair, so it travels beside the configuration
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

/** The model to which layers of the scene are pinned, as far as it is known. */
function targetOf({ portableTemplate }: ItemSceneRecord): {
  readonly targetModelID?: string
  readonly targetModelName?: string
} {
  const bindings = portableTemplate?.bindings ?? []
  const targetModelID = bindings.find(binding => binding.targetModelID)?.targetModelID
  const targetModelName = bindings.find(binding => binding.targetModelName)?.targetModelName
  return { ...(targetModelID ? { targetModelID } : {}), ...(targetModelName ? { targetModelName } : {}) }
}
