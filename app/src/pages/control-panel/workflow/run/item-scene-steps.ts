import { filledText, firstFilledText, recordOf } from '../../../../../../shared/records.ts'
import { errorText } from '../../../../../../shared/results.ts'
import { i18n } from '../../../../services/i18n.ts'
import { plainCopy } from '../../../../services/stored-record.ts'
import { inUserLanguage } from '../../../../services/user-language.ts'
import { ItemSceneConfigProtocol } from '../../items/scenes/scene-config.ts'
import type { Panel } from '../../panel.ts'
import type { TabResource } from '../../resource.ts'
import type { PlayableStep, WorkflowScript, WorkflowStep } from '../workflow-records.ts'

export function isItemSceneStep({ type, targetType, moduleId }: Partial<PlayableStep>): boolean {
  return firstFilledText(type, targetType).toLowerCase() === 'itemscene' || moduleId?.toLowerCase() === 'itemscenes'
}

/**
 * True when the step contains what it shows, such as model colours or an imported item scene. The panel needn't know
 * it.
 */
export function containsTarget(step: Pick<WorkflowStep, 'type' | 'params' | 'meta'>): boolean {
  const { params, meta } = step
  if (step.type === 'modelStyle') return Array.isArray(recordOf(params.modelStyleSnapshot).groups)
  const isImported = isItemSceneStep(step) && meta.source === 'import' && !meta.missingResource
  return isImported || recordOf(params.itemSceneConfig).installReady === true
}

/** True for a scene from the user's own VTube Studio. Steps from packages keep the scene that came with them. */
export function isSourceBackedLocalItemSceneStep(step: PlayableStep): boolean {
  const { params = {}, meta = {} } = step
  const source = firstFilledText(meta.source, step.source).toLowerCase()
  const isShared = /official_|package|import/.test(source)
  const hasAsset = Boolean(params.itemSceneAssetId || params.assetId || meta.assetId)
  return step.enabled !== false && isItemSceneStep(step) && !hasAsset && !isShared
}

export function itemSceneStableKey({ targetId, resourceId, params, meta }: PlayableStep): string {
  return firstFilledText(targetId, resourceId, params?.sceneKey, meta?.sceneKey)
}

/**
 * Returns the workflow with the current versions of the user's item scenes, or `script` itself when none has changed.
 */
export async function refreshSourceBackedItemSceneSteps(script: WorkflowScript, panel: Panel): Promise<WorkflowScript> {
  try {
    const items = panel.getTab('items')
    if (!items || !script.steps.some(isSourceBackedLocalItemSceneStep)) return script
    if (!(await items.refreshWorkflowItemScenes())) return script
    const steps = script.steps.map(step => refreshedStep(step, key => items.resolveWorkflowResource(key, 'itemScene')))
    return steps.some((step, index) => step !== script.steps[index]) ? { ...script, steps } : script
  } catch (error) {
    console.warn('[Workflow] Item Scene source refresh failed; using saved step snapshot:', error)
    return script
  }
}

/**
 * Returns the step with the current version of its scene. Scenes with another key are ignored, even if they look alike.
 */
function refreshedStep(step: WorkflowStep, resolve: (key: string) => TabResource | null): WorkflowStep {
  const key = isSourceBackedLocalItemSceneStep(step) ? itemSceneStableKey(step) : ''
  const scene = key ? resolve(key) : null
  if (!scene || firstFilledText(scene.raw?.sceneKey, scene.id) !== key) return step
  const names = scene.name ? { targetName: scene.name, resourceName: scene.name, displayName: scene.name } : {}
  const source = filledText(scene.source, step.meta.source) || 'vts-item-scene'
  return {
    ...step,
    ...names,
    params: { ...step.params, ...plainCopy(scene.params ?? {}) },
    meta: { ...step.meta, ...plainCopy(scene.meta ?? {}), source },
  }
}

export interface InvalidScene {
  readonly step: PlayableStep
  readonly reason: string
}

/** Returns the item scenes that can't be shown, without asking VTube Studio. */
export function preflightItemSceneSteps(steps: readonly PlayableStep[]): readonly InvalidScene[] {
  return steps
    .filter(step => step.enabled !== false && isItemSceneStep(step))
    .flatMap(step => {
      const reason = problemOf(step)
      return reason === null ? [] : { step, reason }
    })
}

function problemOf(step: PlayableStep): string | null {
  try {
    const { valid, reason } = ItemSceneConfigProtocol.validateRuntimeConfig(ItemSceneConfigProtocol.fromStep(step))
    return valid ? null : reason || 'Item Scene 配置格式不正确'
  } catch (error) {
    return errorText(error) || 'Item Scene 配置解析失败'
  }
}

/** Returns a message for the user that names the first invalid scene. */
export function invalidScenesMessage([first, ...others]: readonly InvalidScene[]): string {
  const { targetName, name, targetId, resourceId, id }: Partial<PlayableStep> = first?.step ?? {}
  const scene = {
    name: firstFilledText(targetName, name, targetId, resourceId, id) || i18n.t('workflow.unnamedScene'),
    reason: inUserLanguage(first?.reason ?? ''),
  }
  if (others.length === 0) return i18n.t('workflow.invalidScene', scene)
  return i18n.t('workflow.invalidScenes', { ...scene, count: others.length })
}
