/*
 * Carries out one installation of a preset's assets and gathers the outcome in a single
 * `InstallResults` that the steps share. Dependencies are filtered by domain and sorted by the way
 * each one gets installed; assets that are already there are registered during the sorting, the
 * rest go to the file and bundle installers. The check of required item scene assets and the
 * resource configs come after that, because both read `results.installed`. The panel's lists are
 * reloaded last, for the domains marked as changed along the way.
 */
import { firstFilledText } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { cameraStoreInstance } from '../../control-panel/cameras/camera-store.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { registerCameraDependencies } from '../cameras/register-cameras.ts'
import { type Dependency, dependenciesOf, fileTitleOf, payloadFileOf } from '../dependencies.ts'
import { applyLivePresetResourceConfigs } from '../resources/apply-configs.ts'
import { managedDependencyId } from '../resources/managed-ids.ts'
import { domainFilter, resourceConfigsFromLivePreset } from '../resources/preset-configs.ts'
import { itemSceneBindingRuntimePath } from '../rewriting/scene-paths.ts'
import { modelRuntimeIdFromDependency } from './asset-records.ts'
import { installProtected, installSceneAssets } from './install-bundle-assets.ts'
import { installFiles } from './install-files.ts'
import { installMethodOf } from './install-method.ts'
import type { AssetFailure, DependencyInstallResult, InstallOptions } from './install-records.ts'
import { InstallResults, setInstallState } from './install-results.ts'
import { findInstalledAssetRecord } from './installed-assets.ts'
import { isModelAvailable, readLiveAssets } from './live-assets.ts'
import { refreshControlPanelResources } from './panel-lists.ts'

/**
 * Installs a preset's assets into VTube Studio and the control panel. Failures are part of the result, never thrown.
 */
export async function installDependencies(
  panel: Panel,
  preset: LivePresetSummary,
  options: InstallOptions,
): Promise<DependencyInstallResult> {
  const { domains = [], requiredManagedAssetIds = [], applyResourceConfigs = true, refreshResources = true } = options
  // An id such as ` a1 ` becomes `a1`, and a blank one is dropped here, so it can't block the run
  // further down.
  const required = requiredManagedAssetIds.map(id => id.trim()).filter(Boolean)
  const results = new InstallResults(required)
  // Kept unfiltered, because the bundle installers and the check of required ids also look up
  // assets outside the wanted domains.
  const all = dependenciesOf(preset)
  const isWanted = domainFilter(domains)
  const wanted = all.filter(({ listed }) => isWanted(listed.domain))
  // Has to finish before the sorting, which uses the panel to tell what is already live.
  if (refreshResources) await readLiveAssets(panel, wanted)
  const { files, protectedAssets, sceneAssets } = await sortDependencies(panel, wanted, results)
  await Promise.all([
    installFiles(preset, files, panel, results),
    installBundles(protectedAssets, sceneAssets, all, panel, results),
  ])
  // Waits for both installers, since an asset counts as ready only once its record is in
  // `results.installed`. Run earlier, this would block assets that are still being installed.
  for (const id of required) requireSceneAsset(id, all, results)

  if (applyResourceConfigs && isWanted('cameras')) registerCameraDependencies(preset, cameraStoreInstance)
  // Built even if they aren't applied, because `configCount` is returned either way.
  const configs = resourceConfigsFromLivePreset(preset, { installedAssets: results.installed, domains })
  if (applyResourceConfigs) {
    for (const domain of await applyLivePresetResourceConfigs(panel, configs)) results.markChanged(domain)
  }
  // Copied only after files and configs have marked their domains. It is returned even without a
  // reload here, so that the caller can reload later.
  const refreshDomains = [...results.changedDomains]
  if (refreshResources) await refreshControlPanelResources(panel, refreshDomains)
  // `fileCount` counts the assets handed to the installers, whether or not they succeeded: 3
  // files, 1 protected and 2 scene assets give 6. A reused model isn't counted.
  return {
    configCount: configs.length,
    fileCount: files.length + protectedAssets.length + sceneAssets.length,
    protectedCount: protectedAssets.length,
    newCount: results.newCount,
    failures: results.failures,
    protectedFailures: results.protectedFailures,
    blockingFailures: results.blockingFailures,
    installedAssets: results.installed,
    refreshDomains,
  }
}

/** Sorts the assets that the backend must install. All others are registered at once. */
async function sortDependencies(panel: Panel, dependencies: readonly Dependency[], results: InstallResults) {
  const files: Dependency[] = []
  const protectedAssets: Dependency[] = []
  const sceneAssets: Dependency[] = []
  // The keys are method kinds and the values are the returned arrays themselves, so pushing
  // through `lists` fills the result.
  const lists = { file: files, protected: protectedAssets, scene: sceneAssets }
  for (const dependency of dependencies) {
    const method = installMethodOf(panel, dependency)
    // An asset without a method is left out silently: no record and no failure.
    if (!method) continue
    // The model branch must stay last: `lists` has no entry for models, so they are excluded by
    // name. A model that VTube Studio has is registered; otherwise it is installed like a plain
    // file.
    if (method.kind === 'live') results.register(dependency, method.record)
    else if (method.kind === 'missing') results.failures.push(missingFileFailure(dependency))
    else if (method.kind === 'setting') registerSetting(dependency)
    else if (method.kind === 'audio') registerAudio(dependency, results)
    else if (method.kind !== 'model') lists[method.kind].push(dependency)
    else if (!(await reuseModel(panel, dependency, results))) files.push(dependency)
  }
  return { files, protectedAssets, sceneAssets }
}

/** Installs encrypted assets, then those of item scenes. Not at the same time, since both can start the runtime. */
async function installBundles(
  protectedAssets: readonly Dependency[],
  sceneAssets: readonly Dependency[],
  all: readonly Dependency[],
  panel: Panel,
  results: InstallResults,
): Promise<void> {
  if (protectedAssets.length > 0) await installProtected(protectedAssets, all, results)
  if (sceneAssets.length > 0) await installSceneAssets(sceneAssets, all, panel, results)
}

/**
 * Only marks the dependency as registered under its managed id. It adds nothing to `results`, so a
 * setting isn't part of `fileCount`.
 */
function registerSetting(dependency: Dependency): void {
  const { domain, configData, title, assetId } = dependency.listed
  // Expects `configData` to be an object. The config's own id wins over the title, and the title
  // over the asset id; a fixed name by domain is used if all three are empty.
  const names = firstFilledText((configData as { readonly id?: unknown }).id, title, assetId)
  const id = managedDependencyId(
    domain,
    dependency.listed,
    names || (domain === 'cameras' ? 'camera' : 'color_overlay'),
  )
  setInstallState(dependency, 'registered', id, id)
}

function registerAudio(dependency: Dependency, results: InstallResults): void {
  const file = payloadFileOf(dependency)
  // Nothing is copied, so all three paths are the file in the package.
  const paths = { targetPath: file, imported_path: file, source_path: file }
  results.register(dependency, { success: true, ...paths, mode: 'package_cache_audio' }, file)
}

/**
 * False tells the caller to install the model as a file. That includes a model with an empty
 * runtime id, which `isModelAvailable` never finds.
 */
async function reuseModel(panel: Panel, dependency: Dependency, results: InstallResults): Promise<boolean> {
  const id = modelRuntimeIdFromDependency(dependency)
  if (!(await isModelAvailable(panel, id))) return false
  const record = { installedResourceId: id, runtimeName: id, reused: true, mode: 'skip_existing_model' }
  results.register(dependency, { success: true, ...record })
  return true
}

function missingFileFailure(
  dependency: Dependency | undefined,
  assetId = dependency?.listed.assetId ?? '',
): AssetFailure {
  // Without a dependency, the id is the only name that the message can show.
  const missingFile = dependency ? fileTitleOf(dependency) : assetId
  return { assetId, missingFile, error: i18n.t('livePresets.fileMissing', { file: missingFile }) }
}

/** Blocks the run if an asset of an item scene is not installed: viewers would see a gap. */
function requireSceneAsset(id: string, all: readonly Dependency[], results: InstallResults): void {
  const dependency = all.find(({ listed }) => firstFilledText(listed.assetId) === id)
  const record = dependency && findInstalledAssetRecord(dependency, results.installed)
  // Success alone isn't enough: the record must also yield a path by which the scene can reach the
  // asset.
  if (dependency && record?.success && itemSceneBindingRuntimePath(dependency, record)) return
  const reason = dependency ? 'item_scene_dependency_not_ready' : 'item_scene_dependency_missing'
  console.warn('[LivePreset] Item Scene dependency:', reason, id)
  const isPacked = dependency && payloadFileOf(dependency) !== ''
  // If the package has the file, installing it went wrong, so the record's error is given, or none
  // without a record. Otherwise the file itself is reported as missing.
  results.block({ reason, ...(isPacked ? { error: record?.error } : missingFileFailure(dependency, id)) }, id)
}
