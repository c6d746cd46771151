import { recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { wfNow } from '../../workflow/ids.ts'
import { filledText } from '../../workflow/values.ts'
import type { PackageAsset } from '../assets/package-asset.ts'
import { protectionRecords } from '../assets/protection.ts'

/** What launchers keep about the assets of an installed package: one entry for each, in the same order. */
export function buildLivePresetAssetRegistry(
  packageId: string,
  assets: readonly PackageAsset[],
): readonly UnknownRecord[] {
  const importedAt = wfNow()
  return assets.map(asset => {
    const { assetId, domain, title, payload, payloadPath, protection, runtimeProtection, configData } = asset
    const encrypted = Boolean(payload?.encrypted)
    const usual = protectionRecords(encrypted ? 'encrypted-vfs' : 'plain')
    const { mode, runtime, decryptPolicy }: UnknownRecord = recordOf(protection)
    return {
      packageId,
      assetId,
      domain,
      title: title || assetId,
      payloadPath: filledText(payload?.path, payloadPath),
      payload: { ...payload, encrypted },
      protection: {
        ...protection,
        mode: mode || usual.protection.mode,
        runtime: runtime || usual.protection.runtime,
        decryptPolicy: decryptPolicy || usual.protection.decryptPolicy,
      },
      runtimeProtection: runtimeProtection || usual.runtimeProtection,
      configData: configData ?? null,
      installStatus: 'cached',
      sourceKind: 'official_package',
      importedAt,
      resolvedPayloadPath: '',
      resolvedCachePath: '',
    }
  })
}
