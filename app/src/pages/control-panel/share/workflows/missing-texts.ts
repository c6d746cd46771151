import { filledText } from '../../../../../../shared/records.ts'
import type { ExportedBundle } from '../../../../../bridge/control-panel.ts'
import { workflowModuleLabel } from '../../workflow/editor/step-display.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { leftOutTexts, missingText } from '../outcome.ts'
import { unavailableTabs } from '../read-lists.ts'
import type { ShareHost } from './share-host.ts'
import { stepsWithoutTarget } from './step-resources.ts'

/**
 * Returns messages about what an export lacks. While VTube Studio doesn't answer, missing cards are reported as
 * unknown.
 */
export async function missingTexts(
  host: Pick<ShareHost, 'cp' | 'catalog'>,
  scripts: readonly WorkflowScript[],
  answer: ExportedBundle,
  /** Tabs that are exported together with the workflows. */
  tabIds: readonly string[] = [],
): Promise<readonly string[]> {
  const steps = stepsWithoutTarget(host, scripts)
  const unavailable = await unavailableTabs(host.cp, [...tabIds, ...steps.map(({ moduleId }) => moduleId)])
  const missing = steps.filter(({ moduleId }) => !unavailable.includes(moduleId))
  const names = missing.map(({ displayName, targetName, targetId }) => filledText(displayName, targetName, targetId))
  const labels = unavailable.map(tabId => workflowModuleLabel(tabId))
  return [missingText('cp.share.unread', labels), ...leftOutTexts(answer, names)]
}
