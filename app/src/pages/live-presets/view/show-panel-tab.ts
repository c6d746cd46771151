import type { Panel, TabId } from '../../control-panel/panel.ts'

/** Shows a tab of the control panel, and opens the panel if needed. */
export async function showPanelTab(panel: Panel, tab: TabId): Promise<void> {
  if (panel.isActive()) return panel._switchTab(tab)
  panel.currentTab = tab
  await panel.enterControlPanel()
}
