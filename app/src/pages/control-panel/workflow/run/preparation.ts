import { errorText } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showToast, showWarning } from '../../../../utils/toast.ts'
import type { PlaybackHost } from '../host.ts'
import { neighbours } from '../neighbours.ts'
import type { WorkflowScript } from '../records.ts'
import { clearStage } from './clear-stage.ts'
import {
  invalidScenesMessage,
  isItemSceneStep,
  preflightItemSceneSteps,
  refreshSourceBackedItemSceneSteps,
} from './item-scene-steps.ts'
import { needsReloadBefore } from './reload-decision.ts'
import { operationsOf } from './tab-operations.ts'
import { stageIsLeft } from './unfinished-work.ts'
import { readTabsOf } from './unread-tabs.ts'
import type { WorkflowRun } from './workflow-run.ts'

/** A gate refused the run and has said why, or the user stopped it before it began to play. */
export type NotReady = 'refused' | 'cancelled'

/**
 * Leads a run through its gates and gives the script to play. What is on stage stays until nothing can refuse the run
 * any more.
 */
export async function prepare(run: WorkflowRun): Promise<WorkflowScript | NotReady> {
  const { host } = run
  await stageIsLeft()
  // What its tab has not read yet would count as gone
  await readTabsOf(host.catalog, run.script.steps)
  const script = await refreshSourceBackedItemSceneSteps(run.script, host.catalog.getTab('items'))
  for (const gate of [checkScenes, tellOfSlowLoad, prepareScenes, reloadModel, restoreStyles]) {
    if (run.isOver) return 'cancelled'
    if (!(await gate(host, script))) return run.isOver ? 'cancelled' : 'refused'
  }
  if (run.isOver) return 'cancelled'
  const played = await clearStage(host, script)
  return run.isOver ? 'cancelled' : played
}

/** False refuses the run. */
type Gate = (host: PlaybackHost, script: WorkflowScript) => boolean | Promise<boolean>

const checkScenes: Gate = (_host, { steps }) => {
  const invalid = preflightItemSceneSteps(steps)
  if (invalid.length > 0) showToast(invalidScenesMessage(invalid), 'error', 30_000)
  return invalid.length === 0
}

const noticeMs = 30_000
let noticeEnds = 0

/** Not again while the last word of it is still there: a few of them would lie over the Run button. */
const tellOfSlowLoad: Gate = (_host, script) => {
  const isTold = script.meta.slowLoadNoticeShown === true || Date.now() < noticeEnds
  if (!isTold && neighbours.LivePresetLoadNotice?.show(script, {})) noticeEnds = Date.now() + noticeMs
  return true
}

/** One key shows all item scenes. */
const prepareScenes: Gate = async ({ catalog }, { steps }) => {
  const first = steps.find(step => step.enabled !== false && isItemSceneStep(step))
  const config = first && neighbours.ItemSceneConfigProtocol?.fromStep(first)
  const result = config && (await operationsOf(catalog.getTab('items')).ensureItemSceneRuntimeReady?.(config))
  if (!result || result.success) return true
  showWarning(reasonOf(result) || '无法安全准备挂件场景运行快捷键，请按提示手动创建一次后重试')
  return false
}

const reloadModel: Gate = (host, { steps }) =>
  !needsReloadBefore(host, steps) || host._modelReload.run({ silent: true })

/** The user's own hair and eye colours come back, and those of the last workflow go. */
const restoreStyles: Gate = async ({ catalog }) => {
  try {
    const tab = operationsOf(catalog.getTab('modelStyles'))
    const result = tab.prepareWorkflowStartModelStyles
      ? await tab.prepareWorkflowStartModelStyles()
      : await neighbours.modelStyleRuntime?.syncSaved?.({ force: true, clearPresetLayer: true })
    if (!result) await clearPresetLayer()
    if (!result || result.success) return true
    tellOfStyles(reasonOf(result))
  } catch (error) {
    tellOfStyles(errorText(error))
  }
  return false
}

function tellOfStyles(reason: string): void {
  console.warn('[Workflow] personal model-style hydration failed; preset layer was not cleared:', reason)
  showWarning(`工作流没有开始，发色和眼色无法恢复: ${reason}`)
}

async function clearPresetLayer(): Promise<void> {
  const result = await apiService.cpModelStyleLayerSync('preset', { groups: [], forceApply: true })
  if (!result.success) console.warn('[Workflow] preset model-style layer was not cleared:', result.error)
}
