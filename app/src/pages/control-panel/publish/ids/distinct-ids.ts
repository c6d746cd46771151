import { OfficialCameraGuides } from '../../cameras/guides/official-guides.ts'
import { declaredAssetId, livePresetAssetId, ownNameOf } from './asset-ids.ts'
import { isCameraResource, livePresetResourceDomain } from './domains.ts'
import { stableIdentityToken, withSuffix } from './slug.ts'
import { type UsedResource, withAssetId } from './used-resource.ts'

/** The resource that each asset id has stood for in the packages published so far. */
export type AssetOwners = Readonly<Record<string, string>>

/**
 * Makes asset ids unique. Ids are made from names and lose some letters, so `ライト1.png` and `ステージ1.png` would become one
 * asset and the second file would be missing. The resource that had an id in an earlier package keeps it, or else the
 * first one. Others get a suffix.
 */
export function distinctAssetIds(resources: readonly UsedResource[], owners: AssetOwners) {
  const declared = resources.filter(isDeclared)
  const defaultIds = new Map<string, string>()
  for (const resource of [...declared, ...resources]) {
    const identity = identityOf(resource)
    if (!defaultIds.has(identity)) defaultIds.set(identity, livePresetAssetId(resource))
  }
  const ownersById = new Map(declared.map(resource => [livePresetAssetId(resource), '']))
  const published = [...defaultIds].filter(([identity, id]) => owners[id] === identity)
  for (const [identity, id] of [...published, ...defaultIds]) if (!ownersById.has(id)) ownersById.set(id, identity)
  const unchanged = new Set([...declared.map(identityOf), ...ownersById.values()])

  return <Resource extends UsedResource>(resource: Resource): Resource => {
    const identity = identityOf(resource)
    const defaultId = defaultIds.get(identity) ?? livePresetAssetId(resource)
    const id = unchanged.has(identity) ? defaultId : withSuffix(defaultId, `_${stableIdentityToken(identity)}`)
    return id === livePresetAssetId(resource) ? resource : withAssetId(resource, id)
  }
}

export function assetOwners(resources: readonly UsedResource[]): AssetOwners {
  return Object.fromEntries(resources.map(resource => [livePresetAssetId(resource), identityOf(resource)]))
}

function isDeclared(resource: UsedResource): boolean {
  return declaredAssetId(resource) !== '' && resource.type !== 'itemScene' && !isCameraResource(resource)
}

/**
 * Returns a text that identifies the resource. Cameras with the same standard framing count as one, since streamers
 * save one position for them.
 */
function identityOf(resource: UsedResource): string {
  if (resource.type === 'itemScene') return livePresetAssetId(resource)
  const framing = isCameraResource(resource) && OfficialCameraGuides.resolveForResource(resource)?.safeKey
  return `${livePresetResourceDomain(resource)}:${framing || ownNameOf(resource)}`.toLowerCase()
}
