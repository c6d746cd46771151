/** A live-preset package in the online catalog. */
export interface OfferedPackage {
  readonly packageId: string
  readonly version: string
  readonly sha256: string
}

export interface LocalPackage extends OfferedPackage {
  /** Hash in the catalog at the time of the download. */
  readonly remoteSha256: string
}

/**
 * True when the catalog has another package than the one installed. Versions aren't compared by age, since the catalog
 * may return to an earlier one.
 */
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
