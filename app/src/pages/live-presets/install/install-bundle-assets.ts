/*
 * Installs encrypted assets and the files of item scenes through the same backend request, and
 * collects the outcome in `InstallResults`. Each answered record is matched to a dependency,
 * registered there, and may mark its domain for a reload of the control panel's list. The two
 * kinds differ in how they fail: encrypted assets go to `protectedFailures`, scene files to
 * `block`, which keeps only those that the caller requires.
 */
import { firstFilledText, isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { type Dependency, payloadFileOf } from '../dependencies.ts'
import { type InstallResults, setInstallState } from './install-results.ts'
import { cacheProtectedDigest } from './live-assets.ts'
import { isListed } from './panel-lists.ts'

/** Installs encrypted assets. One that is stored but invisible to VTube Studio counts as failed. */
export async function installProtected(
  dependencies: readonly Dependency[],
  all: readonly Dependency[],
  results: InstallResults,
): Promise<void> {
  // Later spreads win: here the values of `listed` replace those of `asset`, the reverse of the
  // order for scene assets.
  const assets = dependencies.map(dependency =>
    assetToInstall(dependency, { ...dependency.asset, ...dependency.listed }),
  )
  const answer = await apiService.cpInstallBundleAssets({ assets })
  if (!answer.success && !answer.partialSuccess) {
    console.warn('[LivePreset] protected asset install failed:', answer)
    showWarning(reasonOf(answer) || i18n.t('livePresets.protectedInstallFailed'))
  }
  for (const result of recordsIn({ ...answer })) {
    // For example, `success: true`, `installedAsProtected: true` and `runtimeReady: false` is not
    // ready: the asset ends up in `protectedFailures` with the state `registered` but no id.
    const isReady = result.success !== false && !(result.installedAsProtected && result.runtimeReady === false)
    const dependency = dependencyOfResult(result, all)
    if (isReady && dependency) {
      const { domain, runtimeName } = results.register(dependency, result)
      // Needs the runtime name that `register` has just worked out, and runs only for ready
      // assets, so a failed one leaves no digest behind.
      cacheProtectedDigest(dependency, runtimeName)
      results.markChanged(domain)
    }
    if (isReady) continue
    // The failure is recorded even if no dependency matches the result.
    results.protectedFailures.push({ ...result, assetId: firstFilledText(result.assetId) })
    // Without an id, the asset is installed again at the next use
    if (dependency) setInstallState(dependency, result.success ? 'registered' : 'failed', '', '')
  }
}

/** Installs the files of item scenes: their own images, and web pages. */
export async function installSceneAssets(
  dependencies: readonly Dependency[],
  all: readonly Dependency[],
  panel: Panel,
  results: InstallResults,
): Promise<void> {
  const assets = dependencies.map(dependency =>
    assetToInstall(dependency, { ...dependency.listed, ...dependency.asset }),
  )
  const answer = await apiService.cpInstallBundleAssets({ assets })
  if (!answer.success && !answer.partialSuccess) {
    console.warn('[LivePreset] Item Scene dependency install failed:', answer)
    const error = reasonOf(answer) || i18n.t('livePresets.sceneAssetsFailed')
    for (const { listed } of dependencies) {
      // `block` keeps one failure per id and reason, so an asset whose own result below gives
      // another reason is listed twice.
      results.block({ reason: 'item_scene_dependency_install_failed', error }, listed.assetId)
    }
  }
  for (const result of recordsIn({ ...answer })) {
    const dependency = dependencyOfResult(result, all)
    // A result for an asset that the preset doesn't have is ignored.
    if (!dependency) continue
    if (result.success === false) {
      setInstallState(dependency, 'failed', '', '')
      // The listed id is passed along because the required ids are compared with it, and the
      // result may carry another one.
      results.block(result, dependency.listed.assetId)
      continue
    }
    // `register` writes an id derived from the result onto both records. `setWebItemPage` has to
    // run afterwards, or that id would replace the page.
    const { domain, runtimeName } = results.register(dependency, result)
    setWebItemPage(dependency, result)
    // VTube Studio shows a new file only after it was asked for its list of items
    if (domain === 'items' && !isListed(panel, domain, runtimeName)) results.markChanged(domain)
  }
}

/** Sets the page that a web item opens as the item's id. */
function setWebItemPage({ asset, listed }: Dependency, result: UnknownRecord): void {
  // Results of ordinary images have no entry path and keep the id from `register`.
  const page = firstFilledText(result.entryPath)
  if (page === '') return
  for (const view of [asset, listed]) Object.assign(view, { installedResourceId: page, installedRuntimeName: page })
  if (listed.domain === 'webCompositions') listed.resolvedEntryPath = page
}

function assetToInstall(dependency: Dependency, members: UnknownRecord): object {
  return { ...members, domain: dependency.listed.domain, resolvedPayloadPath: payloadFileOf(dependency) }
}

function recordsIn(answer: UnknownRecord): readonly UnknownRecord[] {
  // An empty `results` array still counts as found, so `installed` is not consulted then.
  const records = [answer.results, answer.installed].find(Array.isArray) ?? []
  return records.filter(isRecord).filter(({ assetId }) => firstFilledText(assetId) !== '')
}

function dependencyOfResult(
  { assetId, requestedAssetId }: UnknownRecord,
  all: readonly Dependency[],
): Dependency | undefined {
  // `all` is searched in order, and the first dependency with either id gets the result.
  return all.find(({ listed }) => [assetId, requestedAssetId].includes(listed.assetId))
}
