/*
 * Fits the item scene of a workflow step to this computer. Each binding of the scene is matched by
 * its asset id to a dependency of the preset, and from there to the install record that holds the
 * file's path. The readiness of the scene as a whole is then worked out from its bindings.
 * Separately, the scene config of a script's first active scene step can be read.
 */
import { firstFilledText, isRecord, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { plainCopy } from '../../../services/stored-record.ts'
import { type ItemSceneConfig, ItemSceneConfigProtocol } from '../../control-panel/items/scenes/scene-config.ts'
import { isItemSceneStep } from '../../control-panel/workflow/run/item-scene-steps.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import { type Dependency, dependenciesOf } from '../dependencies.ts'
import type { InstalledAssets } from '../install/install-records.ts'
import { findInstalledAssetRecord } from '../install/installed-assets.ts'
import { itemSceneBindingRuntimePath } from './scene-paths.ts'

/** Returns an item scene with the paths of its files on this computer. Null if the config has no scene. */
export function materializeItemSceneWorkflowConfig(
  config: unknown,
  preset: LivePresetSummary,
  installed: InstalledAssets,
): UnknownRecord | null {
  const scene = ItemSceneConfigProtocol.normalize({ itemSceneConfig: config })
  if (!scene) return null
  const dependencies = dependenciesOf(preset)
  const bindings = plainCopy(scene.bindings).map(binding => {
    const assetId = firstFilledText(recordOf(binding).assetId)
    const dependency = dependencies.find(({ listed }) => listed.assetId === assetId)
    // A binding without a matching dependency keeps what it had, including its own `ready`, which
    // still counts below.
    return dependency && isRecord(binding) ? withInstalledPath(binding, dependency, installed) : binding
  })
  // Only a literal `true` counts, so a binding without `ready` holds the scene back. A scene with
  // no bindings is ready.
  const installReady = bindings.every(binding => recordOf(binding).ready === true)
  return { ...plainCopy(scene), bindings, installReady }
}

function withInstalledPath(binding: UnknownRecord, dependency: Dependency, installed: InstalledAssets): UnknownRecord {
  const runtimePath = itemSceneBindingRuntimePath(dependency, findInstalledAssetRecord(dependency, installed))
  const runtimeFileName = firstFilledText(
    binding.runtimeFileName,
    recordOf(dependency.asset.configData).runtimeFileName,
  )
  // An earlier `ready` is overwritten, so it can't outlast a file that has no path here.
  return { ...binding, runtimePath, runtimeFileName, ready: runtimePath !== '' }
}

/** Returns the first item scene that a run shows. */
export function itemSceneRuntimeConfig({ steps }: Pick<WorkflowScript, 'steps'>): ItemSceneConfig | null {
  // A step without `enabled` takes part; only an explicit `false` skips it.
  const first = steps.find(step => step.enabled !== false && isItemSceneStep(step))
  return first ? ItemSceneConfigProtocol.fromStep(first) : null
}
