import { filledText, isRecord, recordOf, recordsIn, type UnknownRecord } from '../../../../../../shared/records.ts'
import { itemSceneDependencyDomain } from './domains.ts'
import { safeFileName, slug, slugOrNothing, stableIdentityToken } from './slug.ts'
import type { UsedResource } from './used-resource.ts'

/**
 * Returns the files of an item scene, which the items tab and earlier packages list in different members. Leaves out
 * pages from the web: they have no file, and packages don't contain them.
 */
export function itemSceneDependencies(resource: UsedResource): readonly UnknownRecord[] {
  const { itemSceneBindings, itemSceneConfig } = recordOf(resource.params)
  const { bindings } = recordOf(itemSceneConfig)
  const lists = [recordOf(resource.raw).dependencies, resource.dependencies, itemSceneBindings, bindings]
  const parts = (lists.find(Array.isArray) ?? []).filter(isRecord)
  // For files from an earlier package, only `bindings` has the complete description with the path
  const installed = recordsIn(bindings)
  const described = parts.map(part => ({
    ...installed.find(({ bindingId }) => bindingId === part.bindingId),
    ...part,
  }))
  return described.filter(part => itemSceneDependencyDomain(part) === 'items' || pathOf(part) || part.runtimePath)
}

/** Returns the digest of the file's content. Empty if the file hasn't been read yet. */
export function resourceContentSha(resource: UsedResource, extra: UnknownRecord = {}): string {
  const [meta, raw] = [recordOf(resource.meta), recordOf(resource.raw)]
  const records = [extra, resource, meta, raw]
  const digests = [
    ...records.flatMap(({ contentSha256, sha256 }) => [contentSha256, sha256]),
    recordOf(raw.payload).sha256,
  ]
  const texts = digests.map(digest =>
    String(digest ?? '')
      .trim()
      .toLowerCase(),
  )
  return texts.find(digest => /^[0-9a-f]{64}$/.test(digest)) ?? ''
}

/** Returns an id made from the file's content, so that scenes with the same file share the asset. */
export function itemSceneDependencyAssetId(resource: UsedResource, part: UnknownRecord): string {
  return slug(`${itemSceneDependencyDomain(part)}_content_${kindOf(part)}_${contentOf(resource, part)}`)
}

/** Returns the content's digest, or else a text made from the file's name that is always the same. */
export function contentOf(resource: UsedResource, part: UnknownRecord): string {
  const name = filledText(part.sourceRelativePath, part.bindingId) || 'binding'
  return resourceContentSha(resource, part) || slugOrNothing(name) || stableIdentityToken(name)
}

function kindOf(part: UnknownRecord): string {
  if (part.sourceIsDirectory) return 'directory'
  return /\.([^./]+)$/.exec(pathOf(part))?.[1]?.toLowerCase() ?? 'file'
}

/** Prefix of the launcher's own files in VTube Studio's Items folder. The launcher overwrites no others. */
const launcherPrefix = 'TVR_SCENE_'

export function itemSceneRuntimeFileName(_resource: UsedResource, part: UnknownRecord, assetId: string): string {
  const name = safeFileName(pathOf(part).split('/').at(-1) || 'item')
  return `${(launcherPrefix + slug(filledText(assetId, part.bindingId) || 'asset')).slice(0, 44)}_${name}`
}

export function pathOf({ sourceRelativePath }: UnknownRecord): string {
  return filledText(sourceRelativePath).replaceAll('\\', '/')
}
