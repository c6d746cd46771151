import { firstFilledText, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { apiService } from '../../../services/api-service.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { type Dependency, originalNames } from '../dependencies.ts'
import { withoutEnding } from '../rewriting/old-ids.ts'
import { fileNameIn } from './asset-records.ts'
import { effectPresetsOf, refreshControlPanelResources } from './panel-lists.ts'
import { isProtectedDependency } from './protection.ts'

/** Protected assets go when the runtime stops, and nobody tells the lists by which they are found here. */
export function readLiveAssets(panel: Panel, dependencies: readonly Dependency[]): Promise<void> {
  const isOfRuntime = ({ asset, listed }: Dependency) =>
    Object.hasOwn(liveFinders, listed.domain) && isProtectedDependency(asset)
  return refreshControlPanelResources(
    panel,
    dependencies.filter(isOfRuntime).map(({ listed }) => listed.domain),
  )
}

/** A protected asset that VTube Studio shows already, or null. */
export function findExistingProtectedRuntimeRecord(
  panel: Panel,
  dependency: Dependency,
): (UnknownRecord & { readonly installedResourceId: string; readonly runtimeName: string }) | null {
  const { asset, listed } = dependency
  const { domain } = listed
  const find = liveFinders[domain]
  if (!find || !isProtectedDependency(asset)) return null
  const names = protectedRuntimeCandidateNames(domain, dependency)
  const found = find(panel, name => names.has(normalizeOfficialResourceId(name)))
  const marks = { success: true, reused: true, installedAsProtected: true, runtimeReady: true }
  return found && { ...marks, assetId: firstFilledText(asset.assetId, listed.assetId), domain, ...found }
}

interface LiveAsset {
  readonly installedResourceId: string
  readonly runtimeName: string
  readonly targetPath?: string
}

type Finder = (panel: Panel, isItsName: (name: unknown) => boolean) => LiveAsset | null

const liveFinders: Readonly<Record<string, Finder | undefined>> = {
  backgrounds(panel, isItsName) {
    const live = panel
      .getTab('backgrounds')
      ?._backgrounds.find(
        ({ isProtectedRuntimeSource, nameNoExt, fileName, id, name, linkTarget }) =>
          isProtectedRuntimeSource && [nameNoExt, fileName, id, name, linkTarget].some(isItsName),
      )
    if (!live) return null
    const { nameNoExt, fileName, filePath } = live
    return {
      installedResourceId: nameNoExt || withoutEnding(fileName),
      runtimeName: fileName || nameNoExt,
      targetPath: textOf(filePath),
    }
  },
  effects(panel, isItsName) {
    const live = effectPresetsOf(panel).find(name => isItsName(name) || isItsName(`${name}.effects.json`))
    if (live === undefined) return null
    const installedResourceId = live.replace(/\.effects\.json$/i, '')
    return { installedResourceId, runtimeName: `${installedResourceId}.effects.json` }
  },
}

/** Names that the runtime may have given a protected asset. */
export function protectedRuntimeCandidateNames(domain: string, dependency: Dependency): ReadonlySet<string> {
  const { asset, listed } = dependency
  const id = firstFilledText(asset.assetId, listed.assetId, asset.id, listed.id)
  const safeId = safeRuntimeAssetKey(id)
  const sourceName = firstFilledText(...originalNames(dependency), asset.title, listed.title, id)
  const ending = /\.[^./\\]+$/.exec(sourceName)?.[0] ?? ''
  const both = [asset, listed].flatMap(
    ({ title, payloadPath, resolvedPayloadPath, installedResourceId, installedRuntimeName }) => [
      title,
      payloadPath,
      resolvedPayloadPath,
      installedResourceId,
      installedRuntimeName,
    ],
  )
  const made = domain === 'effects' ? [`${safeId}.effects.json`, `${safeId}.json`] : [`${safeId}${ending}`]
  return new Set(
    [id, safeId, sourceName, ...both, ...(safeId ? made : [])].map(normalizeOfficialResourceId).filter(Boolean),
  )
}

function safeRuntimeAssetKey(text: string): string {
  return text.trim().replace(/[^\p{L}\p{N}_-]/gu, '_')
}

/** Neither folder nor ending nor the size of the letters tells two resources apart. */
export function normalizeOfficialResourceId(value: unknown): string {
  const file = fileNameIn(firstFilledText(value)).replace(/\.effects\.json$/i, '')
  return withoutEnding(file).toLowerCase()
}

/** What the tab lists may be from before a restart of VTube Studio, and counts only while that is silent. */
export async function isModelAvailable(panel: Panel, modelId: string): Promise<boolean> {
  if (modelId === '') return false
  const answer = await apiService.cpGetAvailableModels()
  const models = answer.success ? answer.models : (panel.getTab('models')?._models ?? [])
  return models.some(({ modelID }) => modelID === modelId)
}
