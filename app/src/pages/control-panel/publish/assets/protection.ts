import { RUNTIME_DECRYPTION } from '../../../../../../shared/protected-assets.ts'
import { recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { configuredVirtualDriveRoot } from '../../share/workflows/live-preset-facts.ts'
import { filledText } from '../../workflow/values.ts'
import type { UsedResource } from '../ids/used-resource.ts'

/** `plain`: packed and installed as an ordinary file. `encrypted-vfs`: reaches VTube Studio only through the virtual drive. */
export type RuntimeProtection = 'plain' | 'encrypted-vfs'

export interface AssetPublishRule {
  readonly runtimeProtection: RuntimeProtection
}

const plain: AssetPublishRule = { runtimeProtection: 'plain' }
const encrypted: AssetPublishRule = { runtimeProtection: 'encrypted-vfs' }

/** Anything but the word for encrypted assets counts as plain. */
export function assetPublishRule(runtimeProtection: unknown): AssetPublishRule {
  return runtimeProtection === encrypted.runtimeProtection ? encrypted : plain
}

/** As the records of an asset say it, in each of their places. */
export function protectionRecords(runtimeProtection: string) {
  const isEncrypted = runtimeProtection === encrypted.runtimeProtection
  const protection = isEncrypted
    ? { mode: 'encrypted_payload', runtime: 'vfs', decryptPolicy: RUNTIME_DECRYPTION }
    : { mode: 'plain', runtime: 'direct', decryptPolicy: 'none' }
  return { isEncrypted, runtimeProtection, protection }
}

/** Null where the resource does not call itself protected. */
export function assetPublishRuleFromResourceMeta(resource: UsedResource): AssetPublishRule | null {
  const raw = recordOf(resource.raw)
  const meta = firstFilled(resource.meta, raw.meta)
  const own = filledText(meta.runtimeProtection, resource.runtimeProtection, raw.runtimeProtection)
  const protection = firstFilled(resource.protection, raw.protection, meta.protection)
  const isProtected = own ? own === encrypted.runtimeProtection : isRuntimeProtected(protection)
  return isProtected ? encrypted : null
}

export function defaultAssetPublishRule(resource: UsedResource): AssetPublishRule {
  const raw = recordOf(resource.raw)
  const isProtected =
    assetPublishRuleFromResourceMeta(resource) !== null ||
    [resource, raw].some(isMarkedProtected) ||
    isProtectedPlace(sourceOf(resource)) ||
    [resource, raw].some(({ isSymlink, linkTarget }) => Boolean(isSymlink) && isProtectedPlace(linkTarget))
  return isProtected ? encrypted : plain
}

function isMarkedProtected(marks: UnknownRecord): boolean {
  return (
    ['protectedAsset', 'isProtectedRuntimeSource', 'installedAsProtected'].some(mark => Boolean(marks[mark])) ||
    marks.runtimeProtection === encrypted.runtimeProtection ||
    // As the list of models says it; its file travels sealed, whatever is chosen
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

function isProtectedPlace(path: unknown): boolean {
  const place = filledText(path).toLowerCase().replaceAll('/', '\\')
  return (
    place.startsWith(configuredVirtualDriveRoot()) || place.includes('\\protected_assets\\') || place.includes('.cpenc')
  )
}

/** What an installed package says of one of its assets. */
export function assetPublishRuleFromRegistryEntry(entry: UnknownRecord): AssetPublishRule {
  const protection = recordOf(entry.protection)
  const isProtected =
    entry.runtimeProtection === encrypted.runtimeProtection ||
    recordOf(entry.payload).encrypted === true ||
    protection.mode === 'encrypted_payload' ||
    isRuntimeProtected(protection)
  return isProtected ? encrypted : plain
}

/** Resources of the tabs have every record, also those that say nothing. */
function firstFilled(...records: readonly unknown[]): UnknownRecord {
  return records.map(recordOf).find(record => Object.keys(record).length > 0) ?? {}
}
