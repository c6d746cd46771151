import { errorText } from '../../../../../../shared/results.ts'
import { i18n } from '../../../../services/i18n.ts'
import { inUserLanguage, reasonOf } from '../../../../services/user-language.ts'
import { modelOnStage } from '../../../../stage/operations.ts'
import type { Show } from '../../../../stage/show.ts'
import { stage } from '../../../../stage/stage.ts'
import { showToast, showWarning } from '../../../../utils/toast.ts'
import { LivePresetLoadNotice } from '../../../live-presets/readiness/load-notice.ts'
import { ItemSceneConfigProtocol } from '../../items/scenes/scene-config.ts'
import type { Panel } from '../../panel.ts'
import { stepsInWait } from '../reload/steps-in-wait.ts'
import { beginOfRun } from '../timeline-model.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import { invalidScenesMessage, isItemSceneStep, preflightItemSceneSteps } from './item-scene-steps.ts'
import { vtsAnswers } from './vts-answers.ts'

/** False refuses the show, and the user knows why. */
type Gate = (show: Show, script: WorkflowScript) => boolean | Promise<boolean>

/**
 * What is on stage stays until nothing can refuse the show any more. `reload` has the model take over what the steps
 * need of it.
 */
export async function passGates(show: Show, script: WorkflowScript, reload: Gate): Promise<boolean> {
  const reloadModel: Gate = () => stepsInWait(show.panel, script.steps).length === 0 || reload(show, script)
  for (const gate of [findVts, checkScenes, tellOfSlowLoad, prepareScenes, reloadModel, restoreStyles]) {
    if (!(await gate(show, script)) || show.isOver) return false
  }
  return true
}

/** Goes on after a stop only as long as nothing has taken away what it had brought, such as a restart on its way here. */
export function broughtUntil(script: WorkflowScript): number {
  return stage.broughtUntil(script.id, beginOfRun(script))
}

/** Music alone needs none. */
const findVts: Gate = async ({ panel, signal }, { steps }) => {
  if (steps.every(({ type, enabled }) => type === 'wait' || type === 'manual' || !enabled)) return true
  if (!(await vtsAnswers(signal))) return false
  await meetModel(panel)
  return true
}

/** Steps find its keys in the panel, which looks only now and then who is on stage, and not at all while it is closed. */
async function meetModel(panel: Panel): Promise<void> {
  const known = panel.modelInfo?.modelID ?? ''
  const modelID = await modelOnStage(known)
  if (modelID === known) return panel.getTab('expressions')?.catchUp()
  const options = { rerenderActiveTab: panel.isActive(), refreshConfigStatus: true, reason: 'workflow-start' }
  await panel.refreshModelContext(options)
}

const checkScenes: Gate = (_show, { steps }) => {
  const invalid = preflightItemSceneSteps(steps)
  if (invalid.length > 0) showToast(invalidScenesMessage(invalid), 'error', 30_000)
  return invalid.length === 0
}

const noticeMs = 30_000
let noticeEnds = 0

/** Not again while the last word of it is still there: a few of them would lie over the Run button. */
const tellOfSlowLoad: Gate = (_show, script) => {
  const isTold = script.meta.slowLoadNoticeShown === true || Date.now() < noticeEnds
  if (!isTold && LivePresetLoadNotice.show(script, {})) noticeEnds = Date.now() + noticeMs
  return true
}

/** One key shows all item scenes. */
const prepareScenes: Gate = async ({ panel }, { steps }) => {
  const first = steps.find(step => step.enabled && isItemSceneStep(step))
  const config = first && ItemSceneConfigProtocol.fromStep(first)
  const result = config && (await panel.getTab('items')?.ensureItemSceneRuntimeReady(config))
  if (!result || result.success) return true
  showWarning(reasonOf(result) || i18n.t('workflow.scenesNotPrepared'))
  return false
}

/** The user's own hair and eye colours come back, and those of the last workflow go. */
const restoreStyles: Gate = async ({ panel }, script) => {
  if (broughtUntil(script) > 0) return true
  try {
    const result = await panel.getTab('modelStyles')?.prepareWorkflowStartModelStyles()
    if (!result || result.success) return true
    tellOfStyles(reasonOf(result))
  } catch (error) {
    tellOfStyles(errorText(error))
  }
  return false
}

function tellOfStyles(reason: string): void {
  console.warn('[Workflow] personal model-style hydration failed; preset layer was not cleared:', reason)
  showWarning(i18n.t('workflow.stylesNotRestored', { reason: inUserLanguage(reason) }))
}
