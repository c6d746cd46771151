import { textOf } from '../../../../../../shared/records.ts'
import type { CPResource } from '../../resource.ts'

/** What a workflow uses: a resource of a tab, or what a step still says of one that is gone. */
export type UsedResource = Partial<CPResource>

/** The id that it has in this package alone; empty where the usual one will do. */
export function givenAssetId({ packageAssetId }: UsedResource): string {
  return textOf(packageAssetId)
}

export function withAssetId<Resource extends UsedResource>(resource: Resource, packageAssetId: string): Resource {
  return { ...resource, packageAssetId }
}
