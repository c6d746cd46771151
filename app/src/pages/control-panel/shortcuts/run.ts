import { i18n } from '../../../services/i18n.ts'
import type { Panel } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { WorkflowExecutor } from '../workflow/run/executor.ts'

interface ToolbarAction {
  /** As its button calls it. */
  readonly label: string
  readonly run: (page: Panel) => Promise<unknown> | undefined
}

/** What toolbar buttons do, by tab and action. */
const toolbarActions: Readonly<Record<string, ToolbarAction | undefined>> = {
  'expressions deactivate-all': {
    label: 'cp.deactivateAll',
    run: page => page.getTab('expressions')?.deactivateAllExpressions(),
  },
  'items unload-all': { label: 'cp.unloadAllItems', run: page => page.getTab('items')?.unloadAllItems() },
  'postfx deactivate-all': { label: 'cp.ppDeactivateAll', run: page => page.getTab('postfx')?.deactivateAll() },
}

/** The tab itself tells how it went. */
export async function runAction(page: Panel, tabId: string, actionId: string): Promise<void> {
  await toolbarActions[`${tabId} ${actionId}`]?.run(page)
}

export function labelOfAction(tabId: string, actionId: string): string {
  const label = toolbarActions[`${tabId} ${actionId}`]?.label
  return label ? i18n.t(label) : ''
}

type Run = (page: Panel, id: string) => Promise<unknown> | undefined

/** Cards whose click does more than a step of a workflow, or tells more. */
const clicks: Readonly<Record<string, Run | undefined>> = {
  item: (page, id) => page.getTab('items')?.toggleItem(id),
  itemFolder: (page, id) => page.getTab('items')?.runFolder(id),
  postfx: (page, id) => page.getTab('postfx')?.activatePreset(id),
  co_light: (page, id) => page.getTab('postfx')?._coPanel.press(id),
}

/** All others run as a workflow of one step would, beside any workflow that runs already. */
export async function runCard(page: Panel, card: TabResource): Promise<void> {
  const { moduleId = '', id, type, name, params, meta } = card
  const step = { id: `step-${Date.now()}`, moduleId, type, targetId: id, targetName: name || id, params, meta }
  await (clicks[type]?.(page, id) ?? new WorkflowExecutor(page).run({ steps: [step] }))
}
