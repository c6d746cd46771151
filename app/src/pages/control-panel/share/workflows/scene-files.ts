import { filledText, isRecord, textOf, type UnknownRecord, valuesIn } from '../../../../../../shared/records.ts'
import { ItemSceneConfigProtocol } from '../../items/scenes/scene-config.ts'
import type { Panel } from '../../panel.ts'
import type { TabResource } from '../../resource.ts'
import { isItemSceneStep } from '../../workflow/run/item-scene-steps.ts'
import type { WorkflowStep } from '../../workflow/workflow-records.ts'

/** Replaces the paths in a package's scene by names in VTube Studio's Items folder, which are valid on any computer. */
export function withPortableScene(step: WorkflowStep): WorkflowStep {
  const scene = isItemSceneStep(step) ? ItemSceneConfigProtocol.fromStep(step) : null
  if (!scene) return step
  const itemSceneBindings = scene.bindings.filter(isRecord).map(binding => {
    const { runtimePath, runtimeFileName, ready, ...portable } = binding
    return { ...portable, sourceRelativePath: fileOf(binding) }
  })
  const { installReady, ...config } = scene
  const itemSceneConfig = { ...config, bindings: itemSceneBindings, allowSourceRelativeBindings: true }
  return {
    ...step,
    params: { ...step.params, itemSceneConfig, itemSceneBindings },
    meta: installReady ? { ...step.meta, source: 'import' } : step.meta,
  }
}

/** Returns the items in saved scenes, or in steps that show scenes. Leaves out pages from the web. */
export function sceneItems(panel: Pick<Panel, 'getTab'>, scenes: readonly SceneHolder[]): readonly TabResource[] {
  return [...new Set(scenes.flatMap(sceneFilesOf))].map((file): TabResource => {
    // Videos and web pages have no card of their own
    const name = file.split('/').at(-1) ?? file
    const bare = { moduleId: 'items', type: 'item', id: file, name, raw: { fileName: file } }
    return (name === file && panel.getTab('items')?.resolveWorkflowResource(file, 'item')) || bare
  })
}

type SceneHolder = Partial<Pick<WorkflowStep, 'type' | 'params' | 'meta'>>

/**
 * Returns the scene's files in VTube Studio's Items folder. Leaves out paths with `..`, since the scene can come from a
 * stranger.
 */
export function sceneFilesOf(step: SceneHolder): readonly string[] {
  if (!isItemSceneStep(step)) return []
  // A scene that lacks files can't be shown, so it has no configuration. But its other files can still be shared
  const bindings = ItemSceneConfigProtocol.fromStep(step)?.bindings ?? valuesIn(step.params?.itemSceneBindings)
  const files = bindings.filter(isRecord).map(fileOf)
  return files.filter(file => file !== '' && !file.split(/[\\/]/).includes('..'))
}

function fileOf({ runtimePath, runtimeFileName, sourceRelativePath }: UnknownRecord): string {
  const installed = textOf(runtimePath).replaceAll('\\', '/').split('/StreamingAssets/Items/')[1]
  return filledText(installed, runtimeFileName, sourceRelativePath)
}
