import { firstFilledText } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { type Dependency, originalNames } from '../dependencies.ts'
import { managedDependencyId } from '../resources/managed-ids.ts'
import { official } from '../resources/official-folder.ts'

/**
 * The file name that an asset is to get; empty when its own will do. `effects` are the presets that VTube Studio has: earlier
 * versions wrote `_` for each blank, and what came with them stays the same one.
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

/** The same in each version of a package, and different for any two assets. */
export function plainDependencyCollisionKey(preset: LivePresetSummary, domain: string, dependency: Dependency): string {
  const { asset, listed } = dependency
  const packageId = firstFilledText(preset.packageId, asset.packageId, listed.packageId) || 'package'
  const target = plainDependencyTargetName(domain, dependency)
  const assetId = firstFilledText(asset.assetId, listed.assetId, asset.id, listed.id, target) || 'asset'
  return [official, domain || 'asset', packageId, assetId].join(':')
}
