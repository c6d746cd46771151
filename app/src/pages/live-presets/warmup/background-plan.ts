/*
 * Collects the backgrounds that presets depend on and checks whether VTube Studio's list contains
 * them all. The plan's signature lets a caller recognise a list it has already checked. Since one
 * background can be listed under different names, the check compares many possible names in a
 * simplified form.
 */
import { firstFilledText, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { type Dependency, dependenciesOf, originalNames } from '../dependencies.ts'
import { fileNameIn } from '../install/asset-records.ts'
import { isProtectedDependency } from '../install/protection.ts'
import { withoutExtension } from '../rewriting/old-ids.ts'

/** All backgrounds that a list of presets needs, without duplicates. */
export interface BackgroundWarmupPlan {
  readonly backgrounds: readonly Dependency[]
  /** Identifies the list: two lists with the same backgrounds have the same signature. */
  readonly signature: string
}

export function buildBackgroundWarmupPlan(presets: readonly LivePresetSummary[]): BackgroundWarmupPlan {
  // The first dependency with a key wins, and the map keeps the order in which they were found.
  const byKey = new Map<string, Dependency>()
  for (const dependency of presets.flatMap(dependenciesOf)) {
    const key = keyOf(dependency)
    if (dependency.asset.domain === 'backgrounds' && !byKey.has(key)) byKey.set(key, dependency)
  }
  // Protection is part of the signature, so a background that changes between protected and plain
  // counts as a new list.
  const entries = [...byKey].map(([key, { asset }]) => `${key}|${isProtectedDependency(asset) ? 'protected' : 'plain'}`)
  // Sorting makes the signature independent of the order of the presets.
  return { backgrounds: [...byKey.values()], signature: entries.sort().join('::') }
}

/**
 * Prefers resolved paths to unresolved ones, and within each pair the asset to the listed record.
 */
function keyOf({ asset, listed }: Dependency): string {
  const file = firstFilledText(
    asset.resolvedPayloadPath,
    listed.resolvedPayloadPath,
    asset.payloadPath,
    listed.payloadPath,
  )
  return [asset.packageId, asset.assetId, file].join(':')
}

/**
 * One matching name is enough for a background, but every background needs one. An empty plan is
 * true.
 */
export function areBackgroundsThere(plan: BackgroundWarmupPlan, present: readonly UnknownRecord[]): boolean {
  // Absent fields may leave an empty name in this set. It can't match, because `possibleNames`
  // drops empty names.
  const names = new Set(present.flatMap(namesOf).map(comparableName))
  return plan.backgrounds.every(background => possibleNames(background).some(name => names.has(name)))
}

function namesOf({ nameNoExt, fileName, id, name, filePath, linkTarget }: UnknownRecord): readonly unknown[] {
  return [nameNoExt, fileName, id, name, filePath, linkTarget]
}

/** Returns the names under which VTube Studio may list a background. */
function possibleNames(background: Dependency): readonly string[] {
  const views: readonly UnknownRecord[] = [background.asset, background.listed]
  const names = views.flatMap(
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
  // Replaces characters other than letters, digits, `_` and `-`, so `night stage.1` becomes
  // `night_stage_1`.
  const ofProtected = background.asset.assetId.trim().replace(/[^\p{L}\p{N}_-]/gu, '_')
  return [...originalNames(background), ...names, ofProtected].map(comparableName).filter(Boolean)
}

/** Removes the folder and extension, and ignores case. */
function comparableName(name: unknown): string {
  return withoutExtension(fileNameIn(firstFilledText(name))).toLowerCase()
}
