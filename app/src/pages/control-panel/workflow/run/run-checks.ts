import { errorText } from '../../../../../../shared/results.ts'
import { i18n } from '../../../../services/i18n.ts'
import { inUserLanguage, reasonOf } from '../../../../services/user-language.ts'
import { readLoadedModelId } from '../../../../stage/operations.ts'
import type { Show } from '../../../../stage/show.ts'
import { stage } from '../../../../stage/stage.ts'
import { showToast, showWarning } from '../../../../utils/toast.ts'
import { LivePresetLoadNotice } from '../../../live-presets/readiness/load-notice.ts'
import { ItemSceneConfigProtocol } from '../../items/scenes/scene-config.ts'
import type { Panel } from '../../panel.ts'
import { stepsNeedingReload, stepsOfLoadedModel } from '../reload/steps-needing-reload.ts'
import { runStartMs } from '../timeline-model.ts'
import type { WorkflowScript, WorkflowStep } from '../workflow-records.ts'
import { invalidScenesMessage, isItemSceneStep, preflightItemSceneSteps } from './item-scene-steps.ts'
import { isWindowOpenInVts, vtsAnswers } from './vts-answers.ts'

/** A check before a run. False refuses the run, after the user has been told why. */
type RunCheck = (show: Show, script: WorkflowScript) => boolean | Promise<boolean>

/**
 * Runs all checks. Nothing in the scene is cleared before they have passed. `reload` reloads the model for steps that
 * need it.
 */
export async function passRunChecks(show: Show, script: WorkflowScript, reload: RunCheck): Promise<boolean> {
  const reloadModel: RunCheck = () => stepsNeedingReload(show.panel, script.steps).length === 0 || reload(show, script)
  for (const check of [checkVts, checkScenes, announceSlowLoad, prepareScenes, reloadModel, restoreStyles]) {
    if (!(await check(show, script)) || show.isOver) return false
  }
  return true
}

/**
 * Returns the time in milliseconds up to which a stopped run's steps still have their effect. 0 when the next run
 * starts from the beginning, or when something has cleared the scene since.
 */
export function inEffectUntil(script: WorkflowScript): number {
  return stage.sceneShownUntil(script.id, runStartMs(script))
}

/** Refuses the run when VTube Studio doesn't answer, unless the workflow has only music and waits. */
const checkVts: RunCheck = async ({ panel, signal }, { steps }) => {
  if (steps.every(({ type, enabled }) => type === 'wait' || type === 'manual' || !enabled)) return true
  if (!(await vtsAnswers(signal))) return false
  if (steps.some(needsClosedWindows) && (await isWindowOpenInVts())) return false
  await updateModel(panel)
  return true
}

/** False for steps that move or colour the model: VTube Studio also runs them while one of its windows is open. */
export function needsClosedWindows({ type, moduleId, enabled }: WorkflowStep): boolean {
  return enabled && !['workflow', 'cameras', 'modelStyles'].includes(moduleId) && type !== 'physicsWind'
}

/**
 * Updates the panel's model, whose hotkeys the steps use. The panel checks the model only now and then, and never while
 * it is closed.
 */
export async function updateModel(panel: Panel): Promise<void> {
  const known = panel.modelInfo?.modelID ?? ''
  const modelID = await readLoadedModelId(known)
  if (modelID === known) {
    await panel.getTab('expressions')?.catchUp()
    return
  }
  const options = { rerenderActiveTab: panel.isActive(), refreshConfigStatus: true, reason: 'workflow-start' }
  await panel.refreshModelContext(options)
}

const checkScenes: RunCheck = (_show, { steps }) => {
  const invalid = preflightItemSceneSteps(steps)
  if (invalid.length > 0) showToast(invalidScenesMessage(invalid), 'error', 30_000)
  return invalid.length === 0
}

const announceSlowLoad: RunCheck = ({ turn }, script) => {
  if (script.meta.slowLoadNoticeShown !== true) LivePresetLoadNotice.show(script, {}, turn)
  return true
}

/**
 * Prepares the loaded model for item scenes. One hotkey shows all of them, so the first scene is enough. A model that the
 * workflow loads is prepared after that.
 */
const prepareScenes: RunCheck = async ({ panel }, script) => {
  const first = stepsOfLoadedModel(panel, script).find(isItemSceneStep)
  const config = first && ItemSceneConfigProtocol.fromStep(first)
  const result = config && (await panel.getTab('items')?.ensureItemSceneRuntimeReady(config))
  if (!result || result.success) return true
  if (!result.cancelled) showWarning(reasonOf(result) || i18n.t('workflow.scenesNotPrepared'))
  return false
}

/** Restores the user's own model colours, and removes those of the last workflow. */
const restoreStyles: RunCheck = async ({ panel }, script) => {
  if (inEffectUntil(script) > 0) return true
  try {
    const result = await panel.getTab('modelStyles')?.prepareWorkflowStartModelStyles()
    if (!result || result.success) return true
    warnOfStyles(reasonOf(result))
  } catch (error) {
    warnOfStyles(errorText(error))
  }
  return false
}

function warnOfStyles(reason: string): void {
  console.warn('[Workflow] personal model-style hydration failed; preset layer was not cleared:', reason)
  showWarning(i18n.t('workflow.stylesNotRestored', { reason: inUserLanguage(reason) }))
}
