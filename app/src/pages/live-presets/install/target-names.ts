import { firstFilledText } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { type Dependency, originalNames } from '../dependencies.ts'
import { managedDependencyId } from '../resources/managed-ids.ts'
import { officialSource } from '../resources/official-folder.ts'

/**
 * Returns the file name to install an asset under. Empty to keep its own name. `effects` are VTube Studio's effect
 * presets: earlier versions wrote `_` for spaces, and such a preset keeps its name instead of being installed twice.
 */
export function plainDependencyTargetName(
  domain: string,
  dependency: Dependency,
  effects: readonly string[] = [],
): string {
  const { asset, listed } = dependency
  if (domain === 'effects') {
    const name = effectDependencyPresetName(dependency)
    const former = name.replace(/\s+/g, '_')
    return effects.includes(former) && !effects.includes(name) ? former : name
  }
  if (!['items', 'backgrounds', 'audio'].includes(domain)) return ''
  return firstFilledText(...originalNames(dependency), asset.fileName, listed.fileName)
}

function effectDependencyPresetName(dependency: Dependency): string {
  const { asset, listed } = dependency
  const raw = firstFilledText(...originalNames(dependency), listed.title, asset.title, listed.assetId, asset.assetId)
  const name = /\.effects\.json$/i.test(raw)
    ? raw.replace(/\.effects\.json$/i, '')
    : raw.replace(/\.json$/i, '').replace(/^effects_/, '')
  if (raw === '') return ''
  const id = managedDependencyId('effects', listed, name)
  return id === name.replace(/\s+/g, '_') ? name : id
}

/** Returns a key that stays the same in all versions of a package, and differs for any two assets. */
export function plainDependencyCollisionKey(preset: LivePresetSummary, domain: string, dependency: Dependency): string {
  const { asset, listed } = dependency
  const packageId = firstFilledText(preset.packageId, asset.packageId, listed.packageId) || 'package'
  const target = plainDependencyTargetName(domain, dependency)
  const assetId = firstFilledText(asset.assetId, listed.assetId, asset.id, listed.id, target) || 'asset'
  return [officialSource, domain || 'asset', packageId, assetId].join(':')
}
