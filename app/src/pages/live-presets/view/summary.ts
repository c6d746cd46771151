/*
 * Puts the counts of presets, packages, versions and packages still to download into one
 * translated line. The optional parts bring their own leading separator, so a part that is empty
 * leaves no stray dot behind.
 */
import { firstFilledText } from '../../../../../shared/records.ts'
import type { CatalogEntry, LivePresetSummary, PackageSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'

interface Installed {
  readonly livePresets: readonly LivePresetSummary[]
  readonly packages: readonly PackageSummary[]
  /** Packages that are not downloaded yet. */
  readonly remotePackages: readonly CatalogEntry[]
}

/** Returns the numbers of installed presets and packages. The selected folder doesn't matter. */
export function summaryOf({ livePresets, packages, remotePackages }: Installed): string {
  const count = remotePackages.length
  return i18n.t('livePresets.summaryCount', {
    presets: livePresets.length,
    packages: packages.length,
    versions: versionsOf(packages),
    remote: count > 0 ? ` · ${i18n.t('livePresets.remotePackageCount', { count })}` : '',
  })
}

/**
 * Missing versions are dropped before counting. Packages with 1.2, 1.2 and no version give ` ·
 * v1.2`, while 1.2 and 1.3 give the translated count of 2.
 */
function versionsOf(packages: readonly PackageSummary[]): string {
  const versions = new Set(packages.map(({ version }) => firstFilledText(version)).filter(Boolean))
  if (versions.size > 1) return ` · ${i18n.t('livePresets.versionCount', { count: versions.size })}`
  // At most one version is left here, so this gives a single part, or an empty text if no package
  // has a version.
  return [...versions].map(version => ` · v${version}`).join('')
}
