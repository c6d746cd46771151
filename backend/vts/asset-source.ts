import { readlink } from 'node:fs/promises'
import { driveRoot } from '../../platform/drives.ts'
import { isInside } from '../../platform/files.ts'

/** Where a file for VTube Studio really lies. */
export interface AssetSource {
  /** Empty for an ordinary file. */
  readonly linkTarget: string
  /** Whether it comes through the virtual drive. */
  readonly isProtectedRuntimeSource: boolean
}

export const ordinaryFile: AssetSource = { linkTarget: '', isProtectedRuntimeSource: false }

export async function assetSource(file: string, driveLetter: string): Promise<AssetSource> {
  const linkTarget = await readlink(file).catch(() => '')
  return { linkTarget, isProtectedRuntimeSource: linkTarget !== '' && comesFromRuntime(linkTarget, driveLetter) }
}

function comesFromRuntime(target: string, driveLetter: string): boolean {
  return isInside(driveRoot(driveLetter), target) || /[\\/]protected_assets[\\/]/i.test(target)
}
