/** A package as the catalogue offers it. */
export interface OfferedPackage {
  readonly packageId: string
  readonly version: string
  readonly sha256: string
}

export interface LocalPackage extends OfferedPackage {
  /** As the catalogue gave it when the package was downloaded. */
  readonly remoteSha256: string
}

/** Versions are not ordered: what the catalogue has is right, also when it went back to an earlier one. */
export function remotePackageNeedsUpdate(offer: OfferedPackage, installed: readonly LocalPackage[]): boolean {
  const packageId = offer.packageId.trim()
  if (packageId === '') return false
  const local = installed.find(candidate => candidate.packageId.trim() === packageId)
  if (!local) return true
  const version = offer.version.trim()
  if (version !== '' && version !== local.version.trim()) return true
  const [offered, present] = [offer.sha256, local.remoteSha256 || local.sha256].map(hash => hash.trim().toLowerCase())
  return offered !== '' && offered !== present
}
