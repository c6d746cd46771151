import { delay } from '../../../../../shared/async/time-limit.ts'
import type { ModelCatalogEntry } from '../../../../bridge/models.ts'
import { features } from '../../../config/features.ts'
import { apiService } from '../../../services/api-service.ts'
import { configService } from '../../../services/config-service.ts'
import { targetIdOf } from '../../../stage/strategies.ts'
import { askBeforeRestart } from '../../control-panel/live/ask-before-restart.ts'
import { restartForModels } from '../../control-panel/live/restart-for-models.ts'
import { waitForVtsModelReady } from '../../control-panel/live/vts-ready.ts'
import type { Panel } from '../../control-panel/panel.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import { modelsNameMatches } from '../../models/launch-decisions.ts'
import { readAvailableModels } from '../install/live-assets.ts'
import { refreshControlPanelResources } from '../install/panel-lists.ts'

const timeoutMs = 60_000
const pollMs = 800

/**
 * Restarts VTube Studio if it answers without models of the workflow whose files are there: it looks for new models only
 * when it starts. Returns false if the restart failed, which the user has been shown, or if the user has declined it or
 * ended the run.
 */
export async function loadNewModels(
  panel: Panel,
  { steps }: Pick<WorkflowScript, 'steps'>,
  signal: AbortSignal,
): Promise<boolean> {
  const unlisted = await withoutListed(steps.filter(({ enabled, type }) => enabled && type === 'model'))
  const found = await withoutDeleted(unlisted ?? [])
  if (found.length === 0) return true
  if (!(await askBeforeRestart('newModels')) || signal.aborted) return false
  const before = await apiService.cpGetCurrentModel()
  if (!(await restartForModels())) return false
  if (before.success) await waitForVtsModelReady(timeoutMs)
  for (const end = performance.now() + timeoutMs; performance.now() < end; await delay(pollMs)) {
    if (signal.aborted || (await withoutListed(found))?.length === 0) break
  }
  await refreshControlPanelResources(panel, ['models'])
  return !signal.aborted
}

type Steps = WorkflowScript['steps']

/** Returns the steps whose model VTube Studio doesn't list. Null if it doesn't answer. */
async function withoutListed(steps: Steps): Promise<Steps | null> {
  if (steps.length === 0) return steps
  const models = await readAvailableModels()
  return models && steps.filter(step => !models.some(({ modelID }) => modelID === targetIdOf(step)))
}

/** Returns the steps whose model is on disk. Returns all of them if the disk can't be read. */
async function withoutDeleted(steps: Steps): Promise<Steps> {
  if (steps.length === 0) return steps
  const folder = configService.getVtsPath()
  const onDisk = folder && (await apiService.scanModelCatalog(folder, features.isGlobal()).catch(() => null))
  // The scan gives a model its path for an id if it can't read the real one, such as that of an encrypted model
  const isModelOf = (step: Steps[number]) => (entry: ModelCatalogEntry) =>
    entry.id === entry.path ? modelsNameMatches(entry, step.targetName) : entry.id === targetIdOf(step)
  return onDisk ? steps.filter(step => onDisk.some(isModelOf(step))) : steps
}
