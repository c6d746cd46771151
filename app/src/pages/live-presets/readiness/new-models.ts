import { delay } from '../../../../../shared/async/time-limit.ts'
import { apiService } from '../../../services/api-service.ts'
import { targetIdOf } from '../../../stage/strategies.ts'
import { askBeforeRestart } from '../../control-panel/live/ask-before-restart.ts'
import { restartForModels } from '../../control-panel/live/restart-for-models.ts'
import { waitForVtsModelReady } from '../../control-panel/live/vts-ready.ts'
import type { Panel } from '../../control-panel/panel.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import { readAvailableModels } from '../install/live-assets.ts'
import { refreshControlPanelResources } from '../install/panel-lists.ts'

const timeoutMs = 60_000
const pollMs = 800

/**
 * Restarts VTube Studio if it answers without the workflow's models: it looks for new models only when it starts.
 * Returns false if the restart failed, which the user has been shown, or if the user has declined it or ended the run.
 */
export async function loadNewModels(
  panel: Panel,
  { steps }: Pick<WorkflowScript, 'steps'>,
  signal: AbortSignal,
): Promise<boolean> {
  const ids = new Set(steps.filter(({ enabled, type }) => enabled && type === 'model').map(targetIdOf))
  if ((await areListed(ids)) !== false) return true
  if (!(await askBeforeRestart('newModels')) || signal.aborted) return false
  const before = await apiService.cpGetCurrentModel()
  if (!(await restartForModels())) return false
  if (before.success) await waitForVtsModelReady(timeoutMs)
  for (const end = performance.now() + timeoutMs; performance.now() < end; await delay(pollMs)) {
    if (signal.aborted || (await areListed(ids))) break
  }
  await refreshControlPanelResources(panel, ['models'])
  return !signal.aborted
}

/** Returns null if VTube Studio doesn't answer. */
async function areListed(ids: ReadonlySet<string>): Promise<boolean | null> {
  if (ids.size === 0) return true
  const models = await readAvailableModels()
  return models && ids.isSubsetOf(new Set(models.map(({ modelID }) => modelID)))
}
