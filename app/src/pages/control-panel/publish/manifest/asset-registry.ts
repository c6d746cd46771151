/*
 * Turns packaged assets into flat records, keeping what an asset says about itself and filling the
 * gaps. The payload's `encrypted` flag picks the set of defaults. The time is read once per call,
 * so all entries of one registry have the same `importedAt`.
 */
import { filledText, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { wfNow } from '../../workflow/ids.ts'
import type { PackageAsset } from '../assets/package-asset.ts'
import { protectionRecords } from '../assets/protection.ts'

/** Returns the registry entries that launchers store for a package's assets, in the order of `assets`. */
export function buildLivePresetAssetRegistry(
  packageId: string,
  assets: readonly PackageAsset[],
): readonly UnknownRecord[] {
  const importedAt = wfNow()
  return assets.map(asset => {
    const { assetId, domain, title, payload, payloadPath, protection, runtimeProtection, configData } = asset
    const encrypted = Boolean(payload?.encrypted)
    // A payload without the flag counts as plain. Defaults apply member by member: if `protection`
    // has just a `mode`, that mode stays, and `runtime` and `decryptPolicy` come from here.
    const defaults = protectionRecords(encrypted ? 'encrypted-vfs' : 'plain')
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
        mode: mode || defaults.protection.mode,
        runtime: runtime || defaults.protection.runtime,
        decryptPolicy: decryptPolicy || defaults.protection.decryptPolicy,
      },
      runtimeProtection: runtimeProtection || defaults.runtimeProtection,
      configData: configData ?? null,
      installStatus: 'cached',
      sourceKind: 'official_package',
      importedAt,
      resolvedPayloadPath: '',
      resolvedCachePath: '',
    }
  })
}
