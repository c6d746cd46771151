import { textOf } from '../../../../../../shared/records.ts'
import type { CPResource } from '../../resource.ts'

/** A resource that a workflow uses. If the resource is gone, only what the workflow's step says about it. */
export type UsedResource = Partial<CPResource>

/** Returns the id that the resource has only in this package. Empty if it has its default id. */
export function givenAssetId({ packageAssetId }: UsedResource): string {
  return textOf(packageAssetId)
}

export function withAssetId<Resource extends UsedResource>(resource: Resource, packageAssetId: string): Resource {
  return { ...resource, packageAssetId }
}
