import { i18n } from '../../../services/i18n.ts'
import type { Panel } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { WorkflowExecutor } from '../workflow/run/executor.ts'

interface ToolbarAction {
  /** Text key of the button's label. */
  readonly label: string
  readonly run: (page: Panel) => Promise<unknown> | undefined
}

/** The toolbar actions that can have keys, by tab and action. */
const toolbarActions: Readonly<Record<string, ToolbarAction | undefined>> = {
  'expressions deactivate-all': {
    label: 'cp.deactivateAll',
    run: page => page.getTab('expressions')?.deactivateAllExpressions(),
  },
  'items unload-all': { label: 'cp.unloadAllItems', run: page => page.getTab('items')?.unloadAllItems() },
  'postfx deactivate-all': { label: 'cp.ppDeactivateAll', run: page => page.getTab('postfx')?.deactivateAll() },
}

/** Runs a toolbar action. The tab shows the result itself. */
export async function runAction(page: Panel, tabId: string, actionId: string): Promise<void> {
  await toolbarActions[`${tabId} ${actionId}`]?.run(page)
}

export function labelOfAction(tabId: string, actionId: string): string {
  const label = toolbarActions[`${tabId} ${actionId}`]?.label
  return label ? i18n.t(label) : ''
}

type Run = (page: Panel, id: string) => Promise<unknown> | undefined

/** Card types whose keys do the same as a click, which does more than a workflow step or shows more messages. */
const clicks: Readonly<Record<string, Run | undefined>> = {
  item: (page, id) => page.getTab('items')?.toggleItem(id),
  itemFolder: (page, id) => page.getTab('items')?.runFolder(id),
  postfx: (page, id) => page.getTab('postfx')?.activatePreset(id),
  co_light: (page, id) => page.getTab('postfx')?._coPanel.press(id),
}

/** Runs a card. Most cards run as a workflow with a single step, beside any workflow that is playing. */
export async function runCard(page: Panel, card: TabResource): Promise<void> {
  const { moduleId = '', id, type, name, params, meta } = card
  const step = { id: `step-${Date.now()}`, moduleId, type, targetId: id, targetName: name || id, params, meta }
  await (clicks[type]?.(page, id) ?? new WorkflowExecutor(page).run({ steps: [step] }))
}
