import { firstFilledText, recordOf, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { apiService } from '../../../services/api-service.ts'
import { retryUntilAnswered } from '../../../services/late-answer.ts'
import type { Panel } from '../../control-panel/panel.ts'
import type { Dependency } from '../dependencies.ts'
import { withoutExtension } from '../rewriting/old-ids.ts'
import { effectPresetsOf, refreshControlPanelResources } from './panel-lists.ts'
import { isProtectedDependency } from './protection.ts'

/**
 * Reloads the lists in which encrypted assets are looked up. They can be outdated, since the assets disappear when the
 * runtime stops.
 */
export function readLiveAssets(panel: Panel, dependencies: readonly Dependency[]): Promise<void> {
  const isOfRuntime = ({ asset, listed }: Dependency) =>
    Object.hasOwn(liveFinders, listed.domain) && isProtectedDependency(asset)
  return refreshControlPanelResources(
    panel,
    dependencies.filter(isOfRuntime).map(({ listed }) => listed.domain),
  )
}

/** Digests of the encrypted files that this launcher has installed, by `domain:name`. */
const installedDigests = new Map<string, string>()

/** Stores the digest of an installed file, so that the same file needn't be installed again. */
export function cacheProtectedDigest(dependency: Dependency, runtimeName: string): void {
  installedDigests.set(`${dependency.listed.domain}:${runtimeName}`, digestOf(dependency))
}

/**
 * Returns an encrypted asset that VTube Studio already shows, or null. Compares digests, since other files and earlier
 * versions can have the same name.
 */
export function findExistingProtectedRuntimeRecord(
  panel: Panel,
  dependency: Dependency,
): (UnknownRecord & { readonly installedResourceId: string; readonly runtimeName: string }) | null {
  const { asset, listed } = dependency
  const { domain } = listed
  const find = liveFinders[domain]
  const digest = digestOf(dependency)
  if (!find || digest === '' || !isProtectedDependency(asset)) return null
  const found = find(panel, name => installedDigests.get(`${domain}:${name}`) === digest)
  const installState = { success: true, reused: true, installedAsProtected: true, runtimeReady: true }
  return found && { ...installState, assetId: firstFilledText(asset.assetId, listed.assetId), domain, ...found }
}

/** Returns an empty text if the package gives no digest. */
function digestOf({ asset, listed }: Dependency): string {
  const digests = [asset, listed].flatMap(({ sha256, payload }) => [sha256, recordOf(payload).sha256])
  return firstFilledText(...digests).toLowerCase()
}

interface LiveAsset {
  readonly installedResourceId: string
  readonly runtimeName: string
  readonly targetPath?: string
}

type Finder = (panel: Panel, isSameFile: (name: string) => boolean) => LiveAsset | null

const liveFinders: Readonly<Record<string, Finder | undefined>> = {
  backgrounds(panel, isSameFile) {
    const live = panel
      .getTab('backgrounds')
      ?._backgrounds.find(({ isProtectedRuntimeSource, fileName }) => isProtectedRuntimeSource && isSameFile(fileName))
    if (!live) return null
    const { nameNoExt, fileName, filePath } = live
    return {
      installedResourceId: nameNoExt || withoutExtension(fileName),
      runtimeName: fileName || nameNoExt,
      targetPath: textOf(filePath),
    }
  },
  effects(panel, isSameFile) {
    const names = effectPresetsOf(panel).map(name => name.replace(/\.effects\.json$/i, ''))
    const installedResourceId = names.find(name => isSameFile(`${name}.effects.json`))
    return installedResourceId === undefined
      ? null
      : { installedResourceId, runtimeName: `${installedResourceId}.effects.json` }
  },
}

/**
 * Returns true if VTube Studio has the model. The tab's list can be older than VTube Studio's last start, so it is used
 * only if VTube Studio doesn't answer.
 */
export async function isModelAvailable(panel: Panel, modelId: string): Promise<boolean> {
  if (modelId === '') return false
  const models = (await readAvailableModels()) ?? panel.getTab('models')?._models ?? []
  return models.some(({ modelID }) => modelID === modelId)
}

/** Returns the models that VTube Studio has. Null if it doesn't answer. */
export async function readAvailableModels() {
  const answer = await retryUntilAnswered(() => apiService.cpGetAvailableModels())
  return answer.success ? answer.models : null
}
