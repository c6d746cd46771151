import { isRecord, recordOf, recordsIn, type UnknownRecord } from '../../../../../../shared/records.ts'
import { filledText } from '../../workflow/values.ts'
import { itemSceneDependencyDomain } from './domains.ts'
import { safeFileName, slug, slugOrNothing, stableIdentityToken } from './texts.ts'
import type { UsedResource } from './used-resource.ts'

/** What an item scene shows, as the scenes of the items tab, or of an earlier package, list it. */
export function itemSceneDependencies(resource: UsedResource): readonly UnknownRecord[] {
  const { itemSceneBindings, itemSceneConfig } = recordOf(resource.params)
  const { bindings } = recordOf(itemSceneConfig)
  const lists = [recordOf(resource.raw).dependencies, resource.dependencies, itemSceneBindings, bindings]
  const parts = (lists.find(Array.isArray) ?? []).filter(isRecord)
  // What an earlier package has brought is described in full, and with its place, in the configuration alone
  const installed = recordsIn(bindings)
  return parts.map(part => ({ ...installed.find(({ bindingId }) => bindingId === part.bindingId), ...part }))
}

/** What was read from the file itself; empty where nobody has read it yet. */
export function resourceContentSha(resource: UsedResource, extra: UnknownRecord = {}): string {
  const [meta, raw] = [recordOf(resource.meta), recordOf(resource.raw)]
  const places = [extra, resource, meta, raw]
  const digests = [
    ...places.flatMap(({ contentSha256, sha256 }) => [contentSha256, sha256]),
    recordOf(raw.payload).sha256,
  ]
  const texts = digests.map(digest =>
    String(digest ?? '')
      .trim()
      .toLowerCase(),
  )
  return texts.find(digest => /^[0-9a-f]{64}$/.test(digest)) ?? ''
}

/** Made from content, so scenes that show the same file share it. */
export function itemSceneDependencyAssetId(resource: UsedResource, part: UnknownRecord): string {
  return slug(`${itemSceneDependencyDomain(part)}_content_${kindOf(part)}_${contentOf(resource, part)}`)
}

/** A name of which nothing is left in an id still has to give the same one each time. */
export function contentOf(resource: UsedResource, part: UnknownRecord): string {
  const name = filledText(part.sourceRelativePath, part.bindingId) || 'binding'
  return resourceContentSha(resource, part) || slugOrNothing(name) || stableIdentityToken(name)
}

function kindOf(part: UnknownRecord): string {
  if (part.sourceIsDirectory) return 'directory'
  return /\.([^./]+)$/.exec(pathOf(part))?.[1]?.toLowerCase() ?? 'file'
}

/** The launcher's own names in VTube Studio's folder of items begin like this, and it writes over no others. */
const ownNames = 'TVR_SCENE_'

export function itemSceneRuntimeFileName(_resource: UsedResource, part: UnknownRecord, assetId: string): string {
  const name = safeFileName(pathOf(part).split('/').at(-1) || 'item')
  return `${(ownNames + slug(filledText(assetId, part.bindingId) || 'asset')).slice(0, 44)}_${name}`
}

export function pathOf({ sourceRelativePath }: UnknownRecord): string {
  return filledText(sourceRelativePath).replaceAll('\\', '/')
}
