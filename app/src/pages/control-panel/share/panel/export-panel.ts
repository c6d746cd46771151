import type { UnknownRecord } from '../../../../../../shared/records.ts'
import { errorText } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { cpStateStore } from '../../../../services/cp-state-store.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showWarning } from '../../../../utils/toast.ts'
import { CP_MODEL_STYLE_STATE_KEY } from '../../model-styles/style-record.ts'
import type { Panel, TabId } from '../../panel.ts'
import type { TabResource } from '../../resource.ts'
import type { CPTabBase } from '../../tab-base.ts'
import { cpUserData } from '../../user-data.ts'
import { workflowModuleLabel } from '../../workflow/editor/step-display.ts'
import type { CPWorkflowTab } from '../../workflow/workflow-tab.ts'
import { audioAssetsOf, withoutMusicPlaces } from '../bundle-assets.ts'
import { BundleContents } from '../bundle-contents.ts'
import { whileTransferring } from '../busy.ts'
import { glanceAtModelKinds } from '../model-files.ts'
import { type LeftOut, lackText, leftOutTexts, tellOutcome } from '../outcome.ts'
import { readListsOf, unreadTabs } from '../read-lists.ts'
import { sharedFolders } from '../tab-export.ts'
import { neededResources, outgoingWorkflows, targetsOf } from '../workflows/outgoing.ts'
import { missingAtHome } from '../workflows/step-resources.ts'
import { askForDomains, type ChosenDomains } from './domains.ts'

/** Writes what the user has set up in the panel into one file, for himself on another computer or for others. */
export async function exportPanel(panel: Panel): Promise<void> {
  try {
    await glanceAtModelKinds(panel)
    const choice = await askForDomains(panel)
    if (!choice || choice.domains.length === 0) return
    const tabIds = choice.domains.flatMap(({ tabs }) => tabs)
    const answer = await whileTransferring(i18n.t('cp.controlShare.exporting'), async () => {
      // Workflows use cards of any tab
      await readListsOf(panel, tabIds.includes('workflow') ? ['models', 'items', 'backgrounds', 'postfx'] : tabIds)
      const title = i18n.t('cp.controlShare.exportTitle')
      return apiService.cpExportShare({
        title,
        defaultName: 'control-panel-share.zip',
        ...(await panelShare(panel, choice, tabIds)),
      })
    })
    if (answer.cancelled) return
    if (!answer.success) return showWarning(reasonOf(answer) || i18n.t('cp.share.exportFailed'))
    const { assetCount: count, skippedCount } = answer
    const skipped = skippedCount - (answer.missing?.length ?? 0)
    const key = skipped > 0 ? 'cp.controlShare.exportSkipped' : 'cp.controlShare.exportSuccess'
    tellOutcome(i18n.t(key, { count, skipped }), ...(await lacksOf(panel, tabIds, answer)))
  } catch (error) {
    console.error('[CP] 导出整个中控台失败:', error)
    showWarning(i18n.t('cp.share.exportError', { reason: errorText(error) }))
  }
}

async function lacksOf(panel: Panel, tabIds: readonly TabId[], answer: LeftOut): Promise<readonly string[]> {
  const unread = await unreadTabs(panel, tabIds)
  // Without a list, each of its cards would count as lost
  const workflowTab = unread.length === 0 && tabIds.includes('workflow') && panel.getTab('workflow')
  const lost = workflowTab ? missingAtHome(workflowTab, workflowTab.store.listScripts()) : []
  const labels = unread.map(tabId => workflowModuleLabel(tabId))
  return [lackText('cp.share.unread', labels), ...leftOutTexts(answer, lost)]
}

async function panelShare(panel: Panel, choice: ChosenDomains, tabIds: readonly TabId[]) {
  const { domains, includeAssets, includedModels } = choice
  const workflowTab = panel.getTab('workflow')
  const contents = new BundleContents(panel)
  contents.includedModels = includedModels
  const tabs: UnknownRecord = {}
  for (const tabId of tabIds) {
    const tab = panel.getTab(tabId)
    if (!tab) continue
    const resources = tab.listWorkflowResources()
    for (const resource of tab._expandShareResources(resources)) contents.takeWhole(tabId, resource)
    tabs[tabId] = tabRecord(tabId, tab, resources)
  }
  if (tabIds.includes('workflow') && workflowTab) {
    tabs.workflowScripts = await takeWorkflows(workflowTab, contents, tabIds)
  }
  const { engine, ui } = cpStateStore.state
  const { [CP_MODEL_STYLE_STATE_KEY]: _, ...uiWithoutModels } = ui
  const manifest = {
    schema: 'cp_bundle',
    type: 'cp_control_panel_share',
    exportedAt: Date.now(),
    domains: domains.map(({ id }) => id),
    tabs,
    resourceConfigs: contents.resourceConfigs,
    expressionModel: contents.expressionModel,
    // Which models the user has is nobody's affair unless he sends them
    state: { engine: engine ?? null, ui: tabIds.includes('models') ? ui : uiWithoutModels },
  }
  return { manifest, include_assets: includeAssets, assets: contents.assets }
}

function tabRecord(tabId: string, tab: CPTabBase, resources: readonly TabResource[]): UnknownRecord {
  return {
    config: cpUserData.exportTab(tabId),
    ...sharedFolders(tab._shareOptions()),
    resources: resources.map(({ id, type, name, resourceKind = '', source = '' }) => ({
      id,
      type,
      name,
      resourceKind,
      source,
    })),
  }
}

/** All workflows, their keys included. Folders of the tabs that come along stay folders. */
async function takeWorkflows(
  { cp, store, catalog }: CPWorkflowTab,
  contents: BundleContents,
  tabIds: readonly string[],
): Promise<UnknownRecord> {
  const atHome = { getTab: (tabId: string) => (tabIds.includes(tabId) ? null : catalog.getTab(tabId)) }
  const scripts = await outgoingWorkflows({ cp }, store.listScripts(), atHome)
  for (const asset of scripts.flatMap(audioAssetsOf)) contents.takeAsset(asset)
  for (const resource of neededResources({ catalog, cp }, scripts, targetsOf({ catalog }, scripts))) {
    contents.takeWhole(resource.moduleId ?? '', resource)
  }
  const activeScriptId = store.getActiveScriptId()
  return { scripts: scripts.map(withoutMusicPlaces), activeScriptId, ...store.exportLayout() }
}
