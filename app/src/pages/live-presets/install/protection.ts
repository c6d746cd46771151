import { RUNTIME_DECRYPTION } from '../../../../../shared/protected-assets.ts'
import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { features } from '../../../config/features.ts'

const encryptedModes = ['encrypted_payload', 'encrypted-vfs', 'encrypted']

/** It stays encrypted on the disk. What the registry says counts more than the asset's own word. */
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
