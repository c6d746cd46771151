/*
 * Works out from loosely structured resource records whether an asset is protected and whether a
 * bundle carries its file or just a reference. The two answers are independent: protection selects
 * the payload's form, while the export mode decides if the file is included. manifest combines
 * both into one descriptor. Settings may sit on the resource, on its `raw` record or in nested
 * descriptors, so the helpers at the end search these places in a fixed order.
 */
import { RUNTIME_DECRYPTION } from '../../../../shared/protected-assets.ts'
import { isRecord, type UnknownRecord } from '../../../../shared/records.ts'

/** Whether a bundle contains the resource's file, or only refers to it. */
export const CP_ASSET_SHARE_POLICY = { INCLUDE_PAYLOAD: 'include_payload', REFERENCE_ONLY: 'reference_only' } as const
/**
 * The same object under a second name, so values taken from either one compare equal.
 */
export const CP_RESOURCE_EXPORT_MODE = CP_ASSET_SHARE_POLICY

export type ExportMode = (typeof CP_ASSET_SHARE_POLICY)[keyof typeof CP_ASSET_SHARE_POLICY]

export interface AssetShareDescriptor {
  readonly protectedAsset: boolean
  readonly exportMode: ExportMode
  readonly payloadForm: 'encrypted' | 'plain'
  readonly assetExportable: boolean
}

/**
 * Any truthy value of one of these members marks the resource as protected.
 */
const protectedFlags = ['protected', 'isProtected', 'assetProtected', 'encrypted', 'isProtectedRuntimeSource']
/**
 * Entries must be in lower case, since storageMode lowers its result before the comparison. The
 * same holds for referenceModes and exportMode.
 */
const protectedModes = ['protected', 'encrypted', 'vfs', 'virtual', 'official']
const referenceModes = ['parameters', 'reference', 'references-only', 'reference_only']

/** Decides how assets are shared. Protected assets are shared as well: the backend packs them in encrypted form. */
export const CPAssetPolicy = {
  // One sign of protection is enough. The flags are read through findMember, so `protected: false`
  // on the resource hides `protected: true` in its payload descriptor, though another sign can
  // still match.
  isProtected(resource: unknown): boolean {
    if (!isRecord(resource)) return false
    const protection = descriptorOf(resource, 'protection')
    const payload = descriptorOf(resource, 'payload')
    return (
      Boolean(payload.encrypted) ||
      protection.mode === 'encrypted_payload' ||
      protection.runtime === 'vfs' ||
      protection.decryptPolicy === RUNTIME_DECRYPTION ||
      protectedFlags.some(flag => Boolean(findMember(resource, flag))) ||
      protectedModes.includes(storageMode(resource))
    )
  },

  // An empty `exportMode` falls through to `export`. For example, 'References-Only' is lowered to
  // 'references-only' and gives 'reference_only'; an unknown or absent mode includes the file.
  exportMode(resource: unknown): ExportMode {
    if (!isRecord(resource)) return CP_ASSET_SHARE_POLICY.INCLUDE_PAYLOAD
    const mode = String(findMember(resource, 'exportMode') || findMember(resource, 'export') || '').toLowerCase()
    return referenceModes.includes(mode) ? CP_ASSET_SHARE_POLICY.REFERENCE_ONLY : CP_ASSET_SHARE_POLICY.INCLUDE_PAYLOAD
  },

  canExportResource(resource: unknown): boolean {
    return Boolean(resource)
  },

  canExportConfig(resource: unknown): boolean {
    return CPAssetPolicy.canExportResource(resource)
  },

  // Needs a resource and an asset, and a mode that includes the file. Protection doesn't matter
  // here.
  canBundleAsset(resource: unknown, asset?: unknown): boolean {
    return Boolean(resource && asset) && includesFile(resource)
  },

  // A protected resource without an export mode yields payloadForm 'encrypted' and still
  // assetExportable true, because the latter follows from the export mode alone.
  manifest(resource: unknown): AssetShareDescriptor {
    const protectedAsset = CPAssetPolicy.isProtected(resource)
    return {
      protectedAsset,
      exportMode: CPAssetPolicy.exportMode(resource),
      payloadForm: protectedAsset ? 'encrypted' : 'plain',
      assetExportable: includesFile(resource),
    }
  },
}

function includesFile(resource: unknown): boolean {
  return CPAssetPolicy.exportMode(resource) !== CP_ASSET_SHARE_POLICY.REFERENCE_ONLY
}

/**
 * Returns a member of the resource or of one of its descriptors. The first value that isn't null or undefined counts,
 * even an empty one.
 */
function findMember(resource: UnknownRecord, member: string): unknown {
  // The search goes through the resource, then `raw`, then the four descriptors in the order
  // listed. Each descriptor comes from the resource if set there, otherwise from `raw`. Sources
  // that aren't records are skipped.
  const raw = isRecord(resource.raw) ? resource.raw : {}
  const descriptors = ['assetRegistry', 'payload', 'protection', 'sharePolicy'].map(name => resource[name] || raw[name])
  return [resource, raw, ...descriptors]
    .map(source => (isRecord(source) ? source[member] : undefined))
    .find(value => value !== undefined && value !== null)
}

/**
 * Takes the first non-empty value, with `raw.mode` as the last resort. With `storageMode: ''` and
 * `assetMode: 'VFS'`, the empty one is passed over and the result is 'vfs', which counts as
 * protected.
 */
function storageMode(resource: UnknownRecord): string {
  const raw = isRecord(resource.raw) ? resource.raw : {}
  const modes = ['storageMode', 'assetMode', 'sourceType', 'source_type'].map(member => findMember(resource, member))
  return String([...modes, raw.mode].find(Boolean) ?? '').toLowerCase()
}

/**
 * Here the asset registry comes before the resource itself, and `raw` comes last. The first truthy
 * value decides: if it isn't a record, the result is an empty record and the later places aren't
 * tried. Callers can therefore read members without checking.
 */
function descriptorOf(resource: UnknownRecord, descriptor: string): UnknownRecord {
  const raw = isRecord(resource.raw) ? resource.raw : {}
  const registry = isRecord(resource.assetRegistry) ? resource.assetRegistry : {}
  const found = [registry[descriptor], resource[descriptor], raw[descriptor]].find(Boolean)
  return isRecord(found) ? found : {}
}
