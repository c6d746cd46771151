import { RUNTIME_DECRYPTION } from '../../../../../shared/protected-assets.ts'
import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { features } from '../../../config/features.ts'

const encryptedModes = ['encrypted_payload', 'encrypted-vfs', 'encrypted']

/**
 * Returns true if the asset stays encrypted on the disk. The registry's entry has priority over the asset's own
 * members.
 */
export function isProtectedDependency(asset: UnknownRecord): boolean {
  if (features.isGlobal()) return false
  const entry = recordOf(asset.assetRegistry)
  const protection = recordOf(entry.protection ?? asset.protection)
  const payload = recordOf(entry.payload ?? asset.payload)
  const mode = firstFilledText(protection.mode, entry.runtimeProtection, asset.runtimeProtection).toLowerCase()
  return (
    payload.encrypted === true ||
    encryptedModes.includes(mode) ||
    protection.runtime === 'vfs' ||
    protection.decryptPolicy === RUNTIME_DECRYPTION
  )
}
