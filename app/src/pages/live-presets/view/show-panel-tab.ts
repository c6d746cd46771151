import type { Panel, TabId } from '../../control-panel/panel.ts'

/** Brings a tab of the control panel to the user, whether the panel is open or not. */
export async function showPanelTab(panel: Panel, tab: TabId): Promise<void> {
  if (panel.isActive()) return panel._switchTab(tab)
  panel.currentTab = tab
  await panel.enterControlPanel()
}
