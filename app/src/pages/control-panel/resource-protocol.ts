/*
 * Brings resource records of differing shapes into the one `CPResource` form, and derives the
 * entry of a bundle's manifest from it. `normalize` prefers the record's own members and fills
 * gaps from its `raw` record or the caller's defaults, depending on the member. `exportManifest`
 * runs `normalize` itself, so it accepts a partial record as well as a complete one. The input
 * isn't changed: results are new objects.
 */
import { filledText, firstPresent, isRecord, type UnknownRecord } from '../../../../shared/records.ts'
import { type AssetShareDescriptor, CPAssetPolicy } from './asset-policy.ts'
import { type CPResource, needsModelReload, type ResourceKind } from './resource.ts'

/**
 * Fallbacks for members that the record leaves empty. `exportManifest` passes none, so its entries
 * depend on the record alone.
 */
export interface ResourceDefaults {
  readonly moduleId?: string
  readonly moduleLabel?: string
  readonly type?: string
  readonly workflowSource?: string
}

/** Entry of a resource in a bundle's manifest. */
export interface ManifestResourceEntry {
  readonly moduleId: string
  readonly resourceId: string
  readonly resourceType: string
  readonly name: string
  readonly resourceKind: string
  readonly requireReload: boolean
  readonly reloadReason: string
  readonly sharePolicy: AssetShareDescriptor
}

/** Converts the resources that tabs list to `CPResource`. Complete resources stay as they are. */
export const CPResourceProtocol = {
  normalize(resource: unknown, defaults: ResourceDefaults = {}): CPResource | null {
    if (!isRecord(resource)) return null
    const raw = isRecord(resource.raw) ? resource.raw : {}
    // A numeric id of 0 counts as present and becomes '0'. Without an id in any of these places
    // the result is an empty string.
    const id = String(firstPresent(resource.id, resource.resourceId, resource.targetId, raw.id, raw.fileName) ?? '')
    const type = filledText(resource.type, resource.resourceType, resource.targetType, defaults.type) || 'resource'
    // Candidates for the name, before those in `raw`. After them comes the id, but not '0', then
    // the type: `{ id: 0 }` is named 'resource'.
    const names = [resource.name, resource.displayName, resource.targetName, resource.resourceName]
    const moduleId = filledText(resource.moduleId, defaults.moduleId)
    const moduleLabel = filledText(resource.moduleLabel, defaults.moduleLabel) || moduleId
    // Members of the resource win over those of the same name in `raw`. The merge is one level
    // deep, so a nested record is replaced as a whole.
    const layered = (member: string) => ({ ...cloneRecord(raw[member]), ...cloneRecord(resource[member]) })
    // The spread must come first: it keeps what a tab adds, and the computed members after it
    // replace the given ones.
    return {
      ...resource,
      moduleId,
      moduleLabel,
      workflowModuleId: filledText(resource.workflowModuleId) || moduleId,
      workflowModuleLabel: filledText(resource.workflowModuleLabel) || moduleLabel,
      workflowSource: filledText(resource.workflowSource, defaults.workflowSource) || 'tab',
      id,
      type,
      name: filledText(...names, raw.name, raw.fileName) || (id === '0' ? '' : id) || type,
      resourceKind: CPResourceProtocol.inferKind({ ...resource, type }),
      raw,
      protection: layered('protection'),
      payload: layered('payload'),
      sharePolicy: layered('sharePolicy'),
      exportPolicy: layered('exportPolicy'),
      assetRegistry: cloneRecord(resource.assetRegistry || raw.assetRegistry),
      requireReload: needsModelReload(resource),
      reloadReason: filledText(resource.reloadReason),
      meta: isRecord(resource.meta) ? resource.meta : {},
    }
  },

  inferKind(resource: unknown): ResourceKind {
    const { resourceKind, type, source }: UnknownRecord = isRecord(resource) ? resource : {}
    // An explicit valid kind wins, so normalising again can't change it.
    if (isKind(resourceKind)) return resourceKind
    // Checked before the source, so a 'cameraFolder' from a workflow is still a folder.
    if (String(type ?? '').endsWith('Folder')) return 'folder'
    return source === 'workflow' || type === 'wait' || type === 'manual' ? 'special' : 'item'
  },

  // A value that isn't a record gives an entry with empty texts and no reload.
  exportManifest(resource: unknown): ManifestResourceEntry {
    const normalized = CPResourceProtocol.normalize(resource)
    return {
      moduleId: normalized?.moduleId ?? '',
      resourceId: normalized?.id ?? '',
      resourceType: normalized?.type ?? '',
      name: normalized?.name ?? '',
      resourceKind: normalized?.resourceKind ?? '',
      requireReload: normalized?.requireReload ?? false,
      reloadReason: normalized?.reloadReason ?? '',
      sharePolicy: CPAssetPolicy.manifest(normalized),
    }
  },
}

function isKind(value: unknown): value is ResourceKind {
  return value === 'item' || value === 'folder' || value === 'special'
}

function cloneRecord(value: unknown): UnknownRecord {
  if (!isRecord(value)) return {}
  try {
    return structuredClone(value)
  } catch {
    // `structuredClone` throws on functions, for example. The shallow copy still works then, but
    // shares its nested values with the input.
    return { ...value }
  }
}
