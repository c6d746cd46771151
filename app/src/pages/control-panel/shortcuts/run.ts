import type { Panel, TabId } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { WorkflowCatalog } from '../workflow/catalog.ts'
import { WorkflowExecutor } from '../workflow/run/executor.ts'

/** Runs what a toolbar button does. The tab itself tells how it went. */
export async function runAction(page: Panel, tabId: string, actionId: string): Promise<void> {
  const operation = toolbarActions.get(`${tabId} ${actionId}`)
  if (operation) await call(page, tabId, operation)
}

/** Operations of the tabs, by tab and action. */
const toolbarActions = new Map([
  ['expressions deactivate-all', 'deactivateAllExpressions'],
  ['items unload-all', 'unloadAllItems'],
  ['postfx deactivate-all', 'deactivateAll'],
])

/** Items are toggled. All others run as a workflow of one step would, beside any workflow that runs already. */
export async function runCard(page: Panel, card: TabResource): Promise<void> {
  const { moduleId = '', id, type, name } = card
  if (type === 'item') return call(page, moduleId, 'toggleItem', id)
  if (type === 'itemFolder') return call(page, moduleId, 'runFolder', id)
  if (type === 'itemScene') return call(page, moduleId, 'applyItemSceneForWorkflow', id, { step: sceneStep(card) })
  const step = { id: `step-${Date.now()}`, moduleId, type, targetId: id, targetName: name || id, enabled: true }
  await new WorkflowExecutor(page, new WorkflowCatalog(page)).run({ steps: [step] })
}

/** The scene's template and bindings travel whole. */
function sceneStep(card: TabResource): object {
  const { id, params = {}, meta = {} } = card
  return { ...card, targetId: id, resourceId: id, enabled: true, params, meta }
}

/** Tabs have these operations by agreement; one that lacks it has nothing to run. */
async function call(page: Panel, tabId: string, operation: string, ...given: readonly unknown[]): Promise<void> {
  const tab = page.getTab(tabId as TabId) as unknown as
    | Partial<Record<string, (...given: readonly unknown[]) => unknown>>
    | undefined
  await tab?.[operation]?.(...given)
}
