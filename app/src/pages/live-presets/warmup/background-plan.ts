import { firstFilledText, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { type Dependency, dependenciesOf, originalNames } from '../dependencies.ts'
import { normalizeOfficialResourceId, protectedRuntimeCandidateNames } from '../install/live-assets.ts'
import { isProtectedDependency } from '../install/protection.ts'

/** The backgrounds that a list of presets needs, each once. */
export interface BackgroundWarmupPlan {
  readonly backgrounds: readonly Dependency[]
  /** The same for the same backgrounds. */
  readonly signature: string
}

export function buildBackgroundWarmupPlan(presets: readonly LivePresetSummary[]): BackgroundWarmupPlan {
  const byKey = new Map<string, Dependency>()
  for (const dependency of presets.flatMap(dependenciesOf)) {
    const key = keyOf(dependency)
    if (dependency.asset.domain === 'backgrounds' && !byKey.has(key)) byKey.set(key, dependency)
  }
  const marks = [...byKey].map(([key, { asset }]) => `${key}|${isProtectedDependency(asset) ? 'protected' : 'plain'}`)
  return { backgrounds: [...byKey.values()], signature: marks.sort().join('::') }
}

function keyOf({ asset, listed }: Dependency): string {
  const file = firstFilledText(
    asset.resolvedPayloadPath,
    listed.resolvedPayloadPath,
    asset.payloadPath,
    listed.payloadPath,
  )
  return [asset.packageId, asset.assetId, file].join(':')
}

export function areBackgroundsThere(plan: BackgroundWarmupPlan, present: readonly UnknownRecord[]): boolean {
  const names = new Set(present.flatMap(namesOf).map(normalizeOfficialResourceId))
  return plan.backgrounds.every(background => backgroundRuntimeCandidateIds(background).some(name => names.has(name)))
}

function namesOf({ nameNoExt, fileName, id, name, filePath, linkTarget }: UnknownRecord): readonly unknown[] {
  return [nameNoExt, fileName, id, name, filePath, linkTarget]
}

/** Names under which VTube Studio may list it. */
function backgroundRuntimeCandidateIds(background: Dependency): readonly string[] {
  const views: readonly UnknownRecord[] = [background.asset, background.listed]
  const plain = views.flatMap(
    ({ fileName, resolvedPayloadPath, payloadPath, installedResourceId, installedRuntimeName, assetId, title }) => [
      fileName,
      resolvedPayloadPath,
      payloadPath,
      installedResourceId,
      installedRuntimeName,
      assetId,
      title,
    ],
  )
  const sealed = isProtectedDependency(background.asset)
    ? protectedRuntimeCandidateNames('backgrounds', background)
    : []
  return [...sealed, ...[...originalNames(background), ...plain].map(normalizeOfficialResourceId)].filter(Boolean)
}
