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
import { installProtected, installSceneAssets } from './bundle-pass.ts'
import { installFiles } from './files-pass.ts'
import type { AssetFailure, DependencyInstallResult, InstallOptions } from './install-records.ts'
import { findInstalledAssetRecord } from './installed-assets.ts'
import { isModelAvailable, readLiveAssets } from './live-assets.ts'
import { refreshControlPanelResources } from './panel-lists.ts'
import { roadOf } from './roads.ts'
import { InstallWork, mark } from './work.ts'

/** Brings what a preset needs into VTube Studio and the control panel. Failures are told in the result. */
export async function installDependencies(
  panel: Panel,
  preset: LivePresetSummary,
  options: InstallOptions,
): Promise<DependencyInstallResult> {
  const { domains = [], requiredManagedAssetIds = [], applyResourceConfigs = true, refreshResources = true } = options
  const required = requiredManagedAssetIds.map(id => id.trim()).filter(Boolean)
  const work = new InstallWork(required)
  const all = dependenciesOf(preset)
  const isWanted = domainFilter(domains)
  const wanted = all.filter(({ listed }) => isWanted(listed.domain))
  if (refreshResources) await readLiveAssets(panel, wanted)
  const { files, protectedAssets, sceneAssets } = await sorted(panel, wanted, work)
  await Promise.all([
    installFiles(preset, files, panel, work),
    installBundles(protectedAssets, sceneAssets, all, panel, work),
  ])
  for (const id of required) requireSceneAsset(id, all, work)

  if (applyResourceConfigs && isWanted('cameras')) registerCameraDependencies(preset, cameraStoreInstance)
  const configs = resourceConfigsFromLivePreset(preset, { installedAssets: work.installed, domains })
  if (applyResourceConfigs) {
    for (const domain of await applyLivePresetResourceConfigs(panel, configs)) work.markChanged(domain)
  }
  const refreshDomains = [...work.changedDomains]
  if (refreshResources) await refreshControlPanelResources(panel, refreshDomains)
  return {
    configCount: configs.length,
    fileCount: files.length + protectedAssets.length + sceneAssets.length,
    protectedCount: protectedAssets.length,
    newCount: work.newCount,
    failures: work.failures,
    protectedFailures: work.protectedFailures,
    blockingFailures: work.blockingFailures,
    installedAssets: work.installed,
    refreshDomains,
  }
}

/** What still needs the backend. All else is in its place already, and is noted down. */
async function sorted(panel: Panel, dependencies: readonly Dependency[], work: InstallWork) {
  const files: Dependency[] = []
  const protectedAssets: Dependency[] = []
  const sceneAssets: Dependency[] = []
  const lists = { file: files, protected: protectedAssets, scene: sceneAssets }
  for (const dependency of dependencies) {
    const road = roadOf(panel, dependency)
    if (!road) continue
    if (road.kind === 'live') work.register(dependency, road.record)
    else if (road.kind === 'missing') work.failures.push(lackOf(dependency))
    else if (road.kind === 'setting') registerSetting(dependency)
    else if (road.kind === 'audio') registerAudio(dependency, work)
    else if (road.kind !== 'model') lists[road.kind].push(dependency)
    else if (!(await reuseModel(panel, dependency, work))) files.push(dependency)
  }
  return { files, protectedAssets, sceneAssets }
}

/** One after the other: both bring up the runtime where it is needed. */
async function installBundles(
  protectedAssets: readonly Dependency[],
  sceneAssets: readonly Dependency[],
  all: readonly Dependency[],
  panel: Panel,
  work: InstallWork,
): Promise<void> {
  if (protectedAssets.length > 0) await installProtected(protectedAssets, all, work)
  if (sceneAssets.length > 0) await installSceneAssets(sceneAssets, all, panel, work)
}

function registerSetting(dependency: Dependency): void {
  const { domain, configData, title, assetId } = dependency.listed
  const names = firstFilledText((configData as { readonly id?: unknown }).id, title, assetId)
  const id = managedDependencyId(
    domain,
    dependency.listed,
    names || (domain === 'cameras' ? 'camera' : 'color_overlay'),
  )
  mark(dependency, 'registered', id, id)
}

function registerAudio(dependency: Dependency, work: InstallWork): void {
  const file = payloadFileOf(dependency)
  const place = { targetPath: file, imported_path: file, source_path: file }
  work.register(dependency, { success: true, ...place, mode: 'package_cache_audio' }, file)
}

async function reuseModel(panel: Panel, dependency: Dependency, work: InstallWork): Promise<boolean> {
  const id = modelRuntimeIdFromDependency(dependency)
  if (!(await isModelAvailable(panel, id))) return false
  const record = { installedResourceId: id, runtimeName: id, reused: true, mode: 'skip_existing_model' }
  work.register(dependency, { success: true, ...record })
  return true
}

function lackOf(dependency: Dependency | undefined, assetId = dependency?.listed.assetId ?? ''): AssetFailure {
  const missingFile = dependency ? fileTitleOf(dependency) : assetId
  return { assetId, missingFile, error: i18n.t('livePresets.fileMissing', { file: missingFile }) }
}

/** An item scene without one of its parts would show viewers a hole. */
function requireSceneAsset(id: string, all: readonly Dependency[], work: InstallWork): void {
  const dependency = all.find(({ listed }) => firstFilledText(listed.assetId) === id)
  const record = dependency && findInstalledAssetRecord(dependency, work.installed)
  if (dependency && record?.success && itemSceneBindingRuntimePath(dependency, record)) return
  const reason = dependency ? 'item_scene_dependency_not_ready' : 'item_scene_dependency_missing'
  console.warn('[LivePreset] Item Scene dependency:', reason, id)
  const isPacked = dependency && payloadFileOf(dependency) !== ''
  work.block({ reason, ...(isPacked ? { error: record?.error } : lackOf(dependency, id)) }, id)
}
