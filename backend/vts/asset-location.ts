import { driveRoot } from '../../platform/drives.ts'
import { linkTarget } from '../../platform/file-lookup.ts'
import { isInside } from '../../platform/files.ts'

/** Says whether a file in VTube Studio's folders is a link, and where it leads. */
export interface AssetLocation {
  /** Where the link leads; empty for an ordinary file. */
  readonly linkTarget: string
  /** True for a link to a protected asset. */
  readonly isProtectedRuntimeSource: boolean
}

export const ordinaryFile: AssetLocation = { linkTarget: '', isProtectedRuntimeSource: false }

export async function assetLocation(file: string, driveLetter: string): Promise<AssetLocation> {
  const target = await linkTarget(file).catch(() => undefined)
  // A link that can't be read may lead to a protected asset
  if (target === undefined) return { linkTarget: '', isProtectedRuntimeSource: true }
  return {
    linkTarget: target ?? '',
    isProtectedRuntimeSource: target !== null && comesFromRuntime(target, driveLetter),
  }
}

function comesFromRuntime(target: string, driveLetter: string): boolean {
  return isInside(driveRoot(driveLetter), target) || /[\\/]protected_assets[\\/]/i.test(target)
}
