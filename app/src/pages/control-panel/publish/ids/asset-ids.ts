import { filledText, recordOf } from '../../../../../../shared/records.ts'
import { ItemSceneConfigProtocol } from '../../items/scenes/scene-config.ts'
import type { WorkflowAudioClip, WorkflowScript } from '../../workflow/workflow-records.ts'
import { cameraPrefix, cameraStableKey } from './camera-key.ts'
import { isCameraResource, livePresetResourceDomain } from './domains.ts'
import { contentOf, itemSceneDependencies, itemSceneDependencyAssetId } from './scene-parts.ts'
import { slug, stableIdentityToken } from './slug.ts'
import type { UsedResource } from './used-resource.ts'
import { givenAssetId } from './used-resource.ts'

/** Returns the asset id of a resource. It is the same in all versions of a package. */
export function livePresetAssetId(resource: UsedResource): string {
  return givenAssetId(resource) || defaultAssetId(resource)
}

function defaultAssetId(resource: UsedResource): string {
  if (resource.type === 'itemScene') return itemSceneAssetId(resource)
  if (isCameraResource(resource)) return slug(cameraPrefix + cameraStableKey(resource))
  return declaredAssetId(resource) || slug(`${livePresetResourceDomain(resource)}_${ownNameOf(resource)}`)
}

/** Returns the id from an earlier package that contained the resource, or an empty text. */
export function declaredAssetId({ meta, raw }: UsedResource): string {
  return filledText(recordOf(meta).assetId, recordOf(recordOf(raw).meta).assetId)
}

export function ownNameOf({ id, targetId, resourceId, raw, name }: UsedResource): string {
  const { fileName, id: rawId } = recordOf(raw)
  return filledText(id, targetId, resourceId, fileName, rawId, name) || 'asset'
}

/** Returns an id made from the scene's layers and files. The scene's name doesn't matter. */
function itemSceneAssetId(resource: UsedResource): string {
  const raw = recordOf(resource.raw)
  const scene = ItemSceneConfigProtocol.normalize(resource.params, { itemSceneTemplate: raw.portableTemplate })
  const digest = filledText(raw.templateSha256, scene?.template.templateSha256)
  const parts = itemSceneDependencies(resource).map(
    part => `${filledText(part.bindingId)}:${contentOf(resource, part)}`,
  )
  const seed = [digest, parts.sort().join('|')].filter(Boolean).join('|')
  const token = seed && stableIdentityToken(seed)
  return slug(`itemScenes_${filledText(token, raw.sceneKey, raw.fileName, resource.id) || 'scene'}`)
}

/** Returns the asset ids of a resource. An item scene also needs the files that it shows. */
export function livePresetAssetIdsForResource(resource: UsedResource): readonly string[] {
  const parts = resource.type === 'itemScene' ? itemSceneDependencies(resource) : []
  const ids = parts.map(part => itemSceneDependencyAssetId(resource, part))
  return [...new Set([livePresetAssetId(resource), ...ids])].filter(Boolean)
}

type AudioOwner = Partial<Pick<WorkflowScript, 'id' | 'name'>>

export function livePresetAudioAssetId(script: AudioOwner, clip: Partial<WorkflowAudioClip>): string {
  return slug(audioNameOf(script, clip))
}

/** Returns the full name of a clip's asset. `slug` can shorten it so much that two clips get the same id. */
export function audioNameOf(script: AudioOwner, clip: Partial<WorkflowAudioClip>): string {
  const clipName = filledText(recordOf(clip.meta).assetId, clip.assetId, clip.id, clip.name) || 'audio'
  return `audio_${filledText(script.id, script.name) || 'workflow'}_${clipName}`
}
