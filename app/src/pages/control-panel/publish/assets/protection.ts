import { RUNTIME_DECRYPTION } from '../../../../../../shared/protected-assets.ts'
import { filledText, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { configuredVirtualDriveRoot } from '../../share/workflows/live-preset-facts.ts'
import type { UsedResource } from '../ids/used-resource.ts'

/**
 * `plain` assets are packed and installed as ordinary files. `encrypted-vfs` assets stay encrypted, and VTube Studio
 * sees them only through the virtual drive.
 */
export type RuntimeProtection = 'plain' | 'encrypted-vfs'

export interface AssetPublishRule {
  readonly runtimeProtection: RuntimeProtection
}

const plain: AssetPublishRule = { runtimeProtection: 'plain' }
const encrypted: AssetPublishRule = { runtimeProtection: 'encrypted-vfs' }

/** Returns the rule for a value. Anything but `encrypted-vfs` counts as plain. */
export function assetPublishRule(runtimeProtection: unknown): AssetPublishRule {
  return runtimeProtection === encrypted.runtimeProtection ? encrypted : plain
}

/** Returns the members that describe the protection in an asset's records. */
export function protectionRecords(runtimeProtection: string) {
  const isEncrypted = runtimeProtection === encrypted.runtimeProtection
  const protection = isEncrypted
    ? { mode: 'encrypted_payload', runtime: 'vfs', decryptPolicy: RUNTIME_DECRYPTION }
    : { mode: 'plain', runtime: 'direct', decryptPolicy: 'none' }
  return { isEncrypted, runtimeProtection, protection }
}

/** Returns null if the resource isn't marked as protected. */
export function assetPublishRuleFromResourceMeta(resource: UsedResource): AssetPublishRule | null {
  const raw = recordOf(resource.raw)
  const meta = firstFilledRecord(resource.meta, raw.meta)
  const own = filledText(meta.runtimeProtection, resource.runtimeProtection, raw.runtimeProtection)
  const protection = firstFilledRecord(resource.protection, raw.protection, meta.protection)
  const isProtected = own ? own === encrypted.runtimeProtection : isRuntimeProtected(protection)
  return isProtected ? encrypted : null
}

export function defaultAssetPublishRule(resource: UsedResource): AssetPublishRule {
  const raw = recordOf(resource.raw)
  const isProtected =
    assetPublishRuleFromResourceMeta(resource) !== null ||
    [resource, raw].some(isMarkedProtected) ||
    isProtectedPath(sourceOf(resource)) ||
    [resource, raw].some(({ isSymlink, linkTarget }) => Boolean(isSymlink) && isProtectedPath(linkTarget))
  return isProtected ? encrypted : plain
}

function isMarkedProtected(marks: UnknownRecord): boolean {
  return (
    ['protectedAsset', 'isProtectedRuntimeSource', 'installedAsProtected'].some(mark => Boolean(marks[mark])) ||
    marks.runtimeProtection === encrypted.runtimeProtection ||
    // The models page marks encrypted models this way. Their files always stay encrypted
    marks.source_type === 'encrypted' ||
    Boolean(recordOf(marks.payload).encrypted) ||
    isRuntimeProtected(recordOf(marks.protection))
  )
}

function isRuntimeProtected({ runtime, decryptPolicy }: UnknownRecord): boolean {
  return runtime === 'vfs' || decryptPolicy === RUNTIME_DECRYPTION
}

function sourceOf({ sourcePath, path, linkTarget, raw }: UsedResource): string {
  const own = recordOf(raw)
  return filledText(sourcePath, path, linkTarget, own.filePath, own.sourcePath, own.path, own.linkTarget)
}

function isProtectedPath(path: unknown): boolean {
  const lowerCasePath = filledText(path).toLowerCase().replaceAll('/', '\\')
  return (
    lowerCasePath.startsWith(configuredVirtualDriveRoot()) ||
    lowerCasePath.includes('\\protected_assets\\') ||
    lowerCasePath.includes('.cpenc')
  )
}

/** Returns the rule that an installed package has for an asset. */
export function assetPublishRuleFromRegistryEntry(entry: UnknownRecord): AssetPublishRule {
  const protection = recordOf(entry.protection)
  const isProtected =
    entry.runtimeProtection === encrypted.runtimeProtection ||
    recordOf(entry.payload).encrypted === true ||
    protection.mode === 'encrypted_payload' ||
    isRuntimeProtected(protection)
  return isProtected ? encrypted : plain
}

/** Returns the first record that isn't empty. Tabs set all of these records, even if they have no content. */
function firstFilledRecord(...records: readonly unknown[]): UnknownRecord {
  return records.map(recordOf).find(record => Object.keys(record).length > 0) ?? {}
}
