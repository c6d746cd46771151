import type { Panel } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { WorkflowExecutor } from '../workflow/run/executor.ts'

/** What toolbar buttons do, by tab and action. */
const toolbarActions: Readonly<Record<string, ((page: Panel) => Promise<unknown> | undefined) | undefined>> = {
  'expressions deactivate-all': page => page.getTab('expressions')?.deactivateAllExpressions(),
  'items unload-all': page => page.getTab('items')?.unloadAllItems(),
  'postfx deactivate-all': page => page.getTab('postfx')?.deactivateAll(),
}

/** The tab itself tells how it went. */
export async function runAction(page: Panel, tabId: string, actionId: string): Promise<void> {
  await toolbarActions[`${tabId} ${actionId}`]?.(page)
}

/** Items are toggled. All others run as a workflow of one step would, beside any workflow that runs already. */
export async function runCard(page: Panel, card: TabResource): Promise<void> {
  const { moduleId = '', id, type, name, params, meta } = card
  const step = { id: `step-${Date.now()}`, moduleId, type, targetId: id, targetName: name || id, params, meta }
  if (type === 'item') await page.getTab('items')?.toggleItem(id)
  else if (type === 'itemFolder') await page.getTab('items')?.runFolder(id)
  else await new WorkflowExecutor(page).run({ steps: [step] })
}
