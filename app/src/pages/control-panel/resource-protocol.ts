import { isRecord, type UnknownRecord } from '../../../../shared/records.ts'
import { type AssetShareDescriptor, CPAssetPolicy } from './asset-policy.ts'
import type { CPResource, ResourceKind } from './resource.ts'

export interface ResourceDefaults {
  readonly moduleId?: string
  readonly moduleLabel?: string
  readonly type?: string
  readonly workflowSource?: string
}

/** How a share's manifest lists one resource. */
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

/** Makes the one shape that all features speak from what a tab lists. A resource that has it already stays as it is. */
export const CPResourceProtocol = {
  normalize(resource: unknown, defaults: ResourceDefaults = {}): CPResource | null {
    if (!isRecord(resource)) return null
    const raw = isRecord(resource.raw) ? resource.raw : {}
    const id = textOf(firstPresent(resource.id, resource.resourceId, resource.targetId, raw.id, raw.fileName))
    const type = filled(resource.type, resource.resourceType, resource.targetType, defaults.type) || 'resource'
    const names = [resource.name, resource.displayName, resource.targetName, resource.resourceName]
    const moduleId = filled(resource.moduleId, defaults.moduleId)
    const moduleLabel = filled(resource.moduleLabel, defaults.moduleLabel) || moduleId
    const layered = (member: string) => ({ ...copyOf(raw[member]), ...copyOf(resource[member]) })
    return {
      ...resource,
      moduleId,
      moduleLabel,
      workflowModuleId: filled(resource.workflowModuleId) || moduleId,
      workflowModuleLabel: filled(resource.workflowModuleLabel) || moduleLabel,
      workflowSource: filled(resource.workflowSource, defaults.workflowSource) || 'tab',
      id,
      type,
      name: filled(...names, raw.name, raw.fileName) || (id === '0' ? '' : id) || type,
      resourceKind: CPResourceProtocol.inferKind({ ...resource, type }),
      raw,
      protection: layered('protection'),
      payload: layered('payload'),
      sharePolicy: layered('sharePolicy'),
      exportPolicy: layered('exportPolicy'),
      assetRegistry: copyOf(resource.assetRegistry || raw.assetRegistry),
      requireReload: Boolean(resource.requireReload || resource.requiresReload),
      reloadReason: filled(resource.reloadReason),
      meta: isRecord(resource.meta) ? resource.meta : {},
    }
  },

  inferKind(resource: unknown): ResourceKind {
    const { resourceKind, type, source }: UnknownRecord = isRecord(resource) ? resource : {}
    if (isKind(resourceKind)) return resourceKind
    if (textOf(type).endsWith('Folder')) return 'folder'
    return source === 'workflow' || type === 'wait' || type === 'manual' ? 'special' : 'item'
  },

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

function firstPresent(...values: readonly unknown[]): unknown {
  return values.find(value => value !== undefined && value !== null)
}

function filled(...values: readonly unknown[]): string {
  return textOf(values.find(Boolean))
}

function textOf(value: unknown): string {
  return value === undefined || value === null ? '' : String(value)
}

function copyOf(value: unknown): UnknownRecord {
  if (!isRecord(value)) return {}
  try {
    return structuredClone(value)
  } catch {
    return { ...value }
  }
}
