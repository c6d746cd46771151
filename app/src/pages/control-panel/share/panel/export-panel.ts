import type { UnknownRecord } from '../../../../../../shared/records.ts'
import { errorText } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { cpStateStore } from '../../../../services/cp-state-store.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../../utils/toast.ts'
import type { Panel } from '../../panel.ts'
import type { TabResource } from '../../resource.ts'
import type { CPTabBase } from '../../tab-base.ts'
import { cpUserData } from '../../user-data.ts'
import type { CPWorkflowTab } from '../../workflow/workflow-tab.ts'
import { audioAssetsOf } from '../bundle-assets.ts'
import { whileTransferring } from '../busy.ts'
import { BundleContents } from '../contents.ts'
import { readListsOf } from '../read-lists.ts'
import { sharedFolders } from '../tab-export.ts'
import { expandWorkflowShareResources, hasTarget, targetOf } from '../workflows/step-resources.ts'
import { askForDomains, type ChosenDomains } from './domains.ts'

/** Writes what the user has set up in the panel into one file, for himself on another computer or for others. */
export async function exportPanel(panel: Panel): Promise<void> {
  try {
    const choice = await askForDomains()
    if (!choice || choice.domains.length === 0) return
    const answer = await whileTransferring(i18n.t('cp.controlShare.exporting'), async () => {
      const title = i18n.t('cp.controlShare.exportTitle')
      return apiService.cpExportShare({
        title,
        defaultName: 'control-panel-share.zip',
        ...(await panelShare(panel, choice)),
      })
    })
    if (answer.cancelled) return
    if (!answer.success) return showWarning(reasonOf(answer) || i18n.t('cp.share.exportFailed'))
    const { assetCount: count, skippedCount } = answer
    const skipped = skippedCount > 0 ? i18n.t('cp.controlShare.skippedAssets', { count: skippedCount }) : ''
    showSuccess(i18n.t('cp.controlShare.exportSuccess', { count, skipped }))
  } catch (error) {
    console.error('[CP] 导出整个中控台失败:', error)
    showWarning(`${i18n.t('cp.share.exportFailed')}: ${errorText(error)}`)
  }
}

async function panelShare(panel: Panel, { domains, includeAssets }: ChosenDomains) {
  const tabIds = domains.flatMap(({ tabs }) => tabs)
  // Workflows use cards of any tab
  const read = tabIds.includes('workflow') ? ['models', 'items', 'backgrounds', 'postfx'] : tabIds
  await readListsOf(panel, read)

  const workflowTab = panel.getTab('workflow')
  const contents = new BundleContents(panel)
  const tabs: UnknownRecord = {}
  for (const tabId of tabIds) {
    const tab = panel.getTab(tabId)
    if (!tab) continue
    const resources = tab.listWorkflowResources()
    for (const resource of tab._expandShareResources(resources)) contents.takeWhole(tabId, resource)
    tabs[tabId] = tabRecord(tabId, tab, resources)
  }
  if (tabIds.includes('workflow') && workflowTab) tabs.workflowScripts = takeWorkflows(workflowTab, contents)
  const { engine, ui } = cpStateStore.state
  const manifest = {
    schema: 'cp_bundle',
    type: 'cp_control_panel_share',
    exportedAt: Date.now(),
    domains: domains.map(({ id }) => id),
    tabs,
    resourceConfigs: contents.resourceConfigs,
    state: { engine: engine ?? null, ui },
  }
  return { manifest, include_assets: includeAssets, assets: contents.assets }
}

function tabRecord(tabId: string, tab: CPTabBase, resources: readonly TabResource[]): UnknownRecord {
  return {
    config: cpUserData.exportTab(tabId),
    folders: sharedFolders(tab._shareOptions()),
    resources: resources.map(({ id, type, name, resourceKind = '', source = '' }) => ({
      id,
      type,
      name,
      resourceKind,
      source,
    })),
  }
}

/** All workflows as they are stored, their keys included. */
function takeWorkflows({ store, catalog }: CPWorkflowTab, contents: BundleContents): UnknownRecord {
  const scripts = store.listScripts()
  for (const asset of scripts.flatMap(audioAssetsOf)) contents.takeAsset(asset)
  const steps = scripts.flatMap(script => script.steps).filter(hasTarget)
  const used = steps.flatMap(step => targetOf({ catalog }, step) ?? [])
  for (const resource of expandWorkflowShareResources({ catalog }, used)) {
    contents.takeWhole(resource.moduleId ?? '', resource)
  }
  return { scripts, activeScriptId: store.getActiveScriptId(), ...store.exportLayout() }
}
