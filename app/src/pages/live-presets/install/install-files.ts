/*
 * Imports plain files with one backend request per domain. Each file is sent with its rules for
 * name conflicts, and its result is then found again by path and registered. A request that fails
 * outright turns all its files into failures; after a partial success, each file is judged by its
 * own result.
 */
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { apiService } from '../../../services/api-service.ts'
import { reasonOf } from '../../../services/user-language.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { type Dependency, payloadFileOf } from '../dependencies.ts'
import { findPlainImportResult } from './asset-records.ts'
import type { InstallResults } from './install-results.ts'
import { effectPresetsOf, isListed, refreshControlPanelResources } from './panel-lists.ts'
import { plainDependencyCollisionKey, plainDependencyTargetName } from './target-names.ts'

/** Copies plain files into VTube Studio's folders. The user's own files with the same names stay unchanged. */
export async function installFiles(
  preset: LivePresetSummary,
  dependencies: readonly Dependency[],
  panel: Panel,
  results: InstallResults,
): Promise<void> {
  const byDomain = Map.groupBy(dependencies, ({ listed }) => listed.domain as FileDomain)
  // The domains run side by side; within one, the steps stay in order.
  await Promise.all([...byDomain].map(([domain, group]) => installDomain(preset, domain, group, panel, results)))
}

type FileDomain = 'models' | 'items' | 'backgrounds' | 'effects'

async function installDomain(
  preset: LivePresetSummary,
  domain: FileDomain,
  dependencies: readonly Dependency[],
  panel: Panel,
  results: InstallResults,
): Promise<void> {
  // Target names depend on the effect presets that exist already. An empty list may just not be
  // loaded yet, so it is reloaded and then read again below.
  const areEffectsMissing = domain === 'effects' && effectPresetsOf(panel).length === 0
  if (areEffectsMissing) await refreshControlPanelResources(panel, ['effects'])
  const effects = effectPresetsOf(panel)
  const source_paths = dependencies.map(dependency => sourceOf(preset, domain, dependency, effects))
  const answer = await apiService.cpImportAssets({ domain, source_paths })
  if (!answer.success && !answer.partialSuccess) {
    console.warn('[LivePreset] asset import failed:', domain, answer)
    for (const { listed } of dependencies) results.failures.push({ assetId: listed.assetId, error: reasonOf(answer) })
    return
  }
  for (const dependency of dependencies) {
    const file = payloadFileOf(dependency)
    // A file that the answer doesn't mention gets an empty result. It is registered as installed,
    // with its name taken from the dependency or the path.
    const result = findPlainImportResult({ ...answer }, file) ?? {}
    const record = results.register(dependency, result, file)
    // A file that was there before still needs a reload if the panel's list lacks it.
    if (!record.success) results.failures.push({ ...result, assetId: record.assetId })
    else if (!result.wasThere || !isListed(panel, domain, record.installedResourceId)) results.markChanged(domain)
  }
}

function sourceOf(preset: LivePresetSummary, domain: FileDomain, dependency: Dependency, effects: readonly string[]) {
  const path = payloadFileOf(dependency)
  // A model replaces its files in place and is never renamed, so it needs neither a target name
  // nor a collision key.
  if (domain === 'models') return { path, overwrite: true, rename_on_conflict: false }
  const target_name = plainDependencyTargetName(domain, dependency, effects)
  const collision_key = plainDependencyCollisionKey(preset, domain, dependency)
  // An empty target name is left out of the request.
  return { path, ...(target_name && { target_name }), overwrite: false, rename_on_conflict: true, collision_key }
}
