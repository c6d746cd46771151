import { firstFilledText, recordOf } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { ItemSceneConfigProtocol } from '../../control-panel/items/scenes/scene-config.ts'
import type { WorkflowScript, WorkflowStep } from '../../control-panel/workflow/records.ts'
import { isItemSceneStep } from '../../control-panel/workflow/run/item-scene-steps.ts'
import { dependenciesOf } from '../dependencies.ts'

/** Words of a workflow that mean a domain of assets. */
const domainsByWord: Readonly<Record<string, string | undefined>> = {
  postfx: 'effects',
  background: 'backgrounds',
  backgroundfolder: 'backgrounds',
  item: 'items',
  itemfolder: 'items',
  camera: 'cameras',
  camerafolder: 'cameras',
  model: 'models',
  modelfolder: 'models',
  co_light: 'colorOverlay',
  coloroverlay: 'colorOverlay',
  physicswind: 'physicsWind',
  items: 'items',
  backgrounds: 'backgrounds',
  effects: 'effects',
  models: 'models',
  cameras: 'cameras',
  webcompositions: 'webCompositions',
  itemscenes: 'itemScenes',
}

/** What a show needs of its package. All else need not be installed for it. */
export function workflowInstallDomains(
  { steps, audios, audio }: Pick<WorkflowScript, 'steps' | 'audios' | 'audio'>,
  preset: LivePresetSummary,
  sceneAssetIds: readonly string[],
): readonly string[] {
  const domainByAsset = new Map(dependenciesOf(preset).map(({ asset }) => [asset.assetId, asset.domain]))
  const words = steps.filter(isEnabled).flatMap(({ moduleId, type, targetType, meta }) => {
    const ofAsset = domainByAsset.get(firstFilledText(meta.assetId))
    return [moduleId, type, targetType, meta.assetDomain, meta.domain, ofAsset]
  })
  const ofScenes = sceneAssetIds.map(assetId => domainByAsset.get(assetId))
  const domains = [...words, ...ofScenes].flatMap(word => domainsByWord[firstFilledText(word).toLowerCase()] ?? [])
  return [...new Set([...domains, ...(audios.length > 0 || audio ? ['audio'] : [])])]
}

/** The files that the item scenes of a show are made of. */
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
