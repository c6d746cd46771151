/*
 * Sends encrypted assets and item scene files to the backend in one bundle request per pass, then
 * enters each answered record into the shared `InstallWork`. An answer is tied to its dependency
 * by asset id, and the search covers all dependencies, not just those sent. Both passes go through
 * the records even after a failed request, since a partial success brings usable ones.
 */
import { firstFilledText, isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { type Dependency, payloadFileOf } from '../dependencies.ts'
import { isListed } from './panel-lists.ts'
import { type InstallWork, mark } from './work.ts'

/** Encrypted assets. Stored is not enough: VTube Studio must see them. */
export async function installProtected(
  dependencies: readonly Dependency[],
  all: readonly Dependency[],
  work: InstallWork,
): Promise<void> {
  // Where both views have a member, `listed` wins here, while scene assets let `asset` win.
  // `packed` then sets the domain and path itself.
  const assets = dependencies.map(dependency => packed(dependency, { ...dependency.asset, ...dependency.listed }))
  const answer = await apiService.cpInstallBundleAssets({ assets })
  if (!answer.success && !answer.partialSuccess) {
    console.warn('[LivePreset] protected asset install failed:', answer)
    showWarning(reasonOf(answer) || i18n.t('livePresets.protectedInstallFailed'))
  }
  for (const told of recordsIn({ ...answer })) {
    // A stored asset fails only if `runtimeReady` is exactly false; if the backend leaves it out,
    // the asset counts as ready.
    const isReady = told.success !== false && !(told.installedAsProtected && told.runtimeReady === false)
    const dependency = ownerOf(told, all)
    // Registering comes first because it returns the domain whose list is out of date.
    if (isReady && dependency) work.markChanged(work.register(dependency, told).domain)
    if (isReady) continue
    work.protectedFailures.push({ ...told, assetId: firstFilledText(told.assetId) })
    // without a name it is sent again with the next use
    if (dependency) mark(dependency, told.success ? 'registered' : 'failed', '', '')
  }
}

/** What item scenes show: pictures of their own, and pages. */
export async function installSceneAssets(
  dependencies: readonly Dependency[],
  all: readonly Dependency[],
  panel: Panel,
  work: InstallWork,
): Promise<void> {
  const assets = dependencies.map(dependency => packed(dependency, { ...dependency.listed, ...dependency.asset }))
  const answer = await apiService.cpInstallBundleAssets({ assets })
  if (!answer.success && !answer.partialSuccess) {
    console.warn('[LivePreset] Item Scene dependency install failed:', answer)
    const error = reasonOf(answer) || '挂件场景素材安装失败，请重新下载或安装该直播预设。'
    // The request failed as a whole, so every asset sent is reported, whether or not the answer
    // has a record for it.
    for (const { listed } of dependencies) {
      work.block({ reason: 'item_scene_dependency_install_failed', error }, listed.assetId)
    }
  }
  for (const told of recordsIn({ ...answer })) {
    const dependency = ownerOf(told, all)
    if (!dependency) continue
    if (told.success === false) {
      mark(dependency, 'failed', '', '')
      work.block(told, dependency.listed.assetId)
      continue
    }
    const { domain, runtimeName } = work.register(dependency, told)
    // Must follow `register`, so that the page's path is the id that remains on both views.
    takePage(dependency, told)
    // VTube Studio shows a new file only once somebody has asked it for its list
    if (domain === 'items' && !isListed(panel, domain, runtimeName)) work.markChanged(domain)
  }
}

/** A web item is known by the page that it opens. */
function takePage({ asset, listed }: Dependency, told: UnknownRecord): void {
  const page = firstFilledText(told.entryPath)
  // Without an entry path, the id from registering stays.
  if (page === '') return
  for (const view of [asset, listed]) Object.assign(view, { installedResourceId: page, installedRuntimeName: page })
  if (listed.domain === 'webCompositions') listed.resolvedEntryPath = page
}

function packed(dependency: Dependency, members: UnknownRecord): object {
  return { ...members, domain: dependency.listed.domain, resolvedPayloadPath: payloadFileOf(dependency) }
}

function recordsIn(answer: UnknownRecord): readonly UnknownRecord[] {
  // The first array wins even if it is empty; `installed` is read only when `results` is no array.
  // Records without an asset id are dropped, as they can't be tied to a dependency.
  const records = [answer.results, answer.installed].find(Array.isArray) ?? []
  return records.filter(isRecord).filter(({ assetId }) => firstFilledText(assetId) !== '')
}

function ownerOf({ assetId, requestedAssetId }: UnknownRecord, all: readonly Dependency[]): Dependency | undefined {
  // The backend may answer with an id of its own, so the requested id is accepted too.
  return all.find(({ listed }) => [assetId, requestedAssetId].includes(listed.assetId))
}
