import type { Panel, TabId } from '../panel.ts'
import type { TabResource } from '../resource.ts'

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

/** Runs a card as a workflow of one step would, beside any workflow that runs already. */
export async function runCard(page: Panel, card: TabResource): Promise<void> {
  const { moduleId = '', id, type } = card
  if (type === 'item') await call(page, moduleId, 'toggleItem', id)
  else if (type === 'itemFolder') await call(page, moduleId, 'runFolder', id)
  else if (type === 'itemScene') await call(page, moduleId, 'applyItemSceneForWorkflow', id, sceneStep(card))
  else await runStep(page, card)
}

/** The scene's template and bindings travel whole. */
function sceneStep(card: TabResource): object {
  const { id, params = {}, meta = {} } = card
  return { ...card, targetId: id, resourceId: id, enabled: true, params, meta }
}

interface Workflows {
  readonly WorkflowCatalog: new (page: Panel) => object
  readonly WorkflowExecutor: new (
    page: Panel,
    catalog: object,
    store: object,
  ) => { run(script: object): Promise<unknown> }
}

async function runStep(page: Panel, card: TabResource): Promise<void> {
  const { WorkflowCatalog, WorkflowExecutor } = globalThis as unknown as Partial<Workflows>
  const { moduleId = '', id, type, name } = card
  if (WorkflowCatalog && WorkflowExecutor) {
    const now = Date.now()
    const step = { id: `step-${now}`, moduleId, type, targetId: id, targetName: name || id, enabled: true }
    const script = { id: `card-shortcut-${now}`, name: name || id, steps: [step] }
    await new WorkflowExecutor(page, new WorkflowCatalog(page), {}).run(script)
    return
  }
  const strategy = page.getTab(moduleId as TabId)?.getWorkflowExecutionStrategy(card)
  if (strategy) await call(page, moduleId, strategy.action, id)
}

/** Tabs have these operations by agreement; one that lacks it has nothing to run. */
async function call(page: Panel, tabId: string, operation: string, ...given: readonly unknown[]): Promise<void> {
  const tab = page.getTab(tabId as TabId) as unknown as
    | Partial<Record<string, (...given: readonly unknown[]) => unknown>>
    | undefined
  await tab?.[operation]?.(...given)
}
