import { firstFilledText, recordOf } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { ItemSceneConfigProtocol } from '../../control-panel/items/scenes/scene-config.ts'
import { cardKinds } from '../../control-panel/tab-definitions.ts'
import { isItemSceneStep } from '../../control-panel/workflow/run/item-scene-steps.ts'
import type { WorkflowScript, WorkflowStep } from '../../control-panel/workflow/workflow-records.ts'
import { dependenciesOf } from '../dependencies.ts'

/** Kinds of cards that are installed from a package. Expressions are not: they belong to the model. */
const installedKinds = Object.values(cardKinds).filter(({ tabId }) => tabId !== 'expressions')
const otherDomains = ['colorOverlay', 'physicsWind', 'webCompositions', 'itemScenes']

/** Returns the domain for a name in a workflow, which can be a tab, a type of step, or the domain itself. */
function domainOf(term: unknown): string | undefined {
  const name = firstFilledText(term).toLowerCase()
  if (name === 'co_light') return 'colorOverlay'
  const isMeant = (other: string) => other.toLowerCase() === name
  const kind = installedKinds.find(({ domain, tabId, itemType, folderType }) =>
    [domain, tabId, itemType, folderType].some(isMeant),
  )
  return kind?.domain ?? otherDomains.find(isMeant)
}

/** Returns the domains of all assets that a workflow uses. Others needn't be installed to play it. */
export function workflowInstallDomains(
  { steps, audios, audio }: Pick<WorkflowScript, 'steps' | 'audios' | 'audio'>,
  preset: LivePresetSummary,
  sceneAssetIds: readonly string[],
): readonly string[] {
  const domainByAsset = new Map(dependenciesOf(preset).map(({ asset }) => [asset.assetId, asset.domain]))
  const terms = steps.filter(isEnabled).flatMap(({ moduleId, type, targetType, meta }) => {
    const ofAsset = domainByAsset.get(firstFilledText(meta.assetId))
    return [moduleId, type, targetType, meta.assetDomain, meta.domain, ofAsset]
  })
  const ofScenes = sceneAssetIds.map(assetId => domainByAsset.get(assetId))
  const needed = [...terms, ...ofScenes].flatMap(term => domainOf(term) ?? [])
  return [...new Set([...needed, ...(audios.length > 0 || audio ? ['audio'] : [])])]
}

/** Returns the ids of the files that a workflow's item scenes show. */
export function workflowItemSceneBindingAssetIds(
  { steps }: Pick<WorkflowScript, 'steps'>,
  preset: LivePresetSummary,
): readonly string[] {
  const dependencies = dependenciesOf(preset)
  const configs = steps
    .filter(step => isEnabled(step) && isItemSceneStep(step))
    .flatMap(step => {
      const { meta, targetId, params } = step
      const id = firstFilledText(meta.assetId, targetId)
      const described = dependencies.find(({ listed }) => listed.assetId === id)?.asset.configData
      return [ItemSceneConfigProtocol.fromStep(step) ?? params.itemSceneConfig, described]
    })
  const bindings = configs
    .map(config => recordOf(config).bindings)
    .filter(Array.isArray)
    .flat()
  return [...new Set(bindings.map(binding => firstFilledText(recordOf(binding).assetId)).filter(Boolean))]
}

function isEnabled({ enabled }: WorkflowStep): boolean {
  return enabled !== false
}
