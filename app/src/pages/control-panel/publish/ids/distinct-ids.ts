import { OfficialCameraGuides } from '../../cameras/guides/official-guides.ts'
import { declaredAssetId, livePresetAssetId, ownNameOf } from './asset-ids.ts'
import { isCameraResource, livePresetResourceDomain } from './domains.ts'
import { stableIdentityToken, withEnding } from './texts.ts'
import { type UsedResource, withAssetId } from './used-resource.ts'

/** By asset id, what had it in the packages so far. */
export type AssetOwners = Readonly<Record<string, string>>

/**
 * Ids are made from names and lose some of their letters: `ライト1.png` and `ステージ1.png` would be one asset, and the
 * second file would stay behind. What had an id before keeps it, else what comes first; others get one of their own.
 */
export function distinctAssetIds(resources: readonly UsedResource[], owners: AssetOwners) {
  const declared = resources.filter(isDeclared)
  const usualIds = new Map<string, string>()
  for (const resource of [...declared, ...resources]) {
    const identity = identityOf(resource)
    if (!usualIds.has(identity)) usualIds.set(identity, livePresetAssetId(resource))
  }
  const keepers = new Map(declared.map(resource => [livePresetAssetId(resource), '']))
  const former = [...usualIds].filter(([identity, id]) => owners[id] === identity)
  for (const [identity, id] of [...former, ...usualIds]) if (!keepers.has(id)) keepers.set(id, identity)
  const unchanged = new Set([...declared.map(identityOf), ...keepers.values()])

  return <Resource extends UsedResource>(resource: Resource): Resource => {
    const identity = identityOf(resource)
    const usual = usualIds.get(identity) ?? livePresetAssetId(resource)
    const id = unchanged.has(identity) ? usual : withEnding(usual, `_${stableIdentityToken(identity)}`)
    return id === livePresetAssetId(resource) ? resource : withAssetId(resource, id)
  }
}

export function assetOwners(resources: readonly UsedResource[]): AssetOwners {
  return Object.fromEntries(resources.map(resource => [livePresetAssetId(resource), identityOf(resource)]))
}

function isDeclared(resource: UsedResource): boolean {
  return declaredAssetId(resource) !== '' && resource.type !== 'itemScene' && !isCameraResource(resource)
}

/** Scenes are known by their content, and all cameras of one official framing are one place on the streamer's model. */
function identityOf(resource: UsedResource): string {
  if (resource.type === 'itemScene') return livePresetAssetId(resource)
  const framing = isCameraResource(resource) && OfficialCameraGuides.resolveForResource(resource)?.safeKey
  return `${livePresetResourceDomain(resource)}:${framing || ownNameOf(resource)}`.toLowerCase()
}
