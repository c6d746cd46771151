/*
 * Exports the chosen parts of the control panel as a zip file and reports what is in it and what
 * is missing. The choice of parts gives the tab ids that steer everything after it: which lists
 * are reloaded, which records go into the manifest and which messages are shown. One
 * BundleContents object gathers settings and files while tabs and workflows are added, so its
 * results may be read only after the last addition.
 */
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
import { CachingCatalog } from '../../workflow/catalog.ts'
import type { CPWorkflowTab } from '../../workflow/workflow-tab.ts'
import { audioAssetsOf, withoutMusicPaths } from '../bundle-assets.ts'
import { BundleContents } from '../bundle-contents.ts'
import { whileTransferring } from '../busy-overlay.ts'
import { readModelKindsBriefly } from '../model-files.ts'
import { missingText, showExported } from '../outcome.ts'
import { readListsOf } from '../read-lists.ts'
import { sharedFolders } from '../tab-export.ts'
import { exportableWorkflows, neededResources, targetsOf } from '../workflows/exportable-workflows.ts'
import { missingTexts } from '../workflows/missing-texts.ts'
import { askForDomains, type ChosenDomains } from './domains.ts'
import { modelSettingsNotExported } from './not-exported.ts'

/** Exports everything that the user has set up in the control panel into one file. */
export async function exportPanel(panel: Panel): Promise<void> {
  try {
    // Comes before the dialog, whose rows list the models by kind. The wait is cut short if the
    // model list doesn't arrive, so the dialog opens even when VTube Studio is silent.
    await readModelKindsBriefly(panel)
    const choice = await askForDomains(panel)
    if (!choice || choice.domains.length === 0) return
    const tabIds = choice.domains.flatMap(({ tabs }) => tabs)
    const answer = await whileTransferring(i18n.t('cp.controlShare.exporting'), async () => {
      // Load all tabs, since workflows can use cards of any tab
      await readListsOf(panel, tabIds.includes('workflow') ? ['models', 'items', 'backgrounds', 'postfx'] : tabIds)
      const title = i18n.t('cp.controlShare.exportTitle')
      return apiService.cpExportShare({
        title,
        defaultName: 'control-panel-share.zip',
        ...(await panelBundle(panel, choice, tabIds)),
      })
    })
    // Checked before success, so that a cancelled export ends without a warning.
    if (answer.cancelled) return
    if (!answer.success) return showWarning(reasonOf(answer) || i18n.t('cp.share.exportFailed'))
    const { assetCount: count, builtinCount: skipped = 0, scenesOfWebPages = [] } = answer
    const key = skipped > 0 ? 'cp.controlShare.exportSkipped' : 'cp.controlShare.exportSuccess'
    const scripts = tabIds.includes('workflow') ? (panel.getTab('workflow')?.store.listScripts() ?? []) : []
    const host = { cp: panel, catalog: new CachingCatalog(panel) }
    const cards = tabIds.flatMap(tabId => panel.getTab(tabId)?.listWorkflowResources() ?? [])
    // Scenes in scenesOfWebPages are reported as left out, so they don't count as exported. For
    // example, 12 cards and 3 workflows with 2 such scenes give 13.
    const things = cards.length + scripts.length - scenesOfWebPages.length
    showExported(i18n.t(key, { count, skipped, things }), answer, [
      ...(await missingTexts(host, scripts, answer, tabIds)),
      missingText('cp.share.notExported', tabIds.includes('models') ? modelSettingsNotExported(panel) : []),
    ])
  } catch (error) {
    console.error('[CP] 导出整个中控台失败:', error)
    showWarning(i18n.t('cp.share.exportError', { reason: errorText(error) }))
  }
}

async function panelBundle(panel: Panel, choice: ChosenDomains, tabIds: readonly TabId[]) {
  const { domains, includeAssets, includedModels } = choice
  const workflowTab = panel.getTab('workflow')
  const contents = new BundleContents(panel)
  // Set before the first resource is added, so that the user's choice of models applies to all of
  // them.
  contents.includedModels = includedModels
  const tabs: UnknownRecord = {}
  for (const tabId of tabIds) {
    const tab = panel.getTab(tabId)
    if (!tab) continue
    const resources = tab.listWorkflowResources()
    const videos = tabId === 'items' ? (panel.getTab('items')?.listVideos() ?? []) : []
    // Expanded resources and videos go only into the contents. The tab's record below gets the
    // plain card list, so it doesn't name them.
    for (const resource of [...tab._expandShareResources(resources), ...videos]) contents.addWithFile(tabId, resource)
    tabs[tabId] = tabRecord(tabId, tab, resources)
  }
  if (tabIds.includes('workflow') && workflowTab) {
    // Kept apart from tabs.workflow, which the loop above has filled with the tab's own settings
    // and folders. The import splits this key off before it applies the tabs.
    tabs.workflowScripts = await addWorkflows(workflowTab, contents, tabIds)
  }
  const { engine, ui } = cpStateStore.state
  // Makes a copy without the model styles. The object in the state store stays unchanged.
  const { [CP_MODEL_STYLE_STATE_KEY]: _, ...uiWithoutModels } = ui
  const manifest = {
    schema: 'cp_bundle',
    type: 'cp_control_panel_share',
    exportedAt: Date.now(),
    domains: domains.map(({ id }) => id),
    tabs,
    resourceConfigs: contents.resourceConfigs,
    expressionModel: contents.expressionModel,
    // This state names the user's models, so share it only together with them
    state: { engine: engine ?? null, ui: tabIds.includes('models') ? ui : uiWithoutModels },
  }
  return { manifest, include_assets: includeAssets, assets: contents.assets }
}

/**
 * Reduces each card to five plain fields, with empty texts where the kind or source is undefined.
 * The card's settings travel separately, in the manifest's resourceConfigs.
 */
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

/**
 * Adds all workflows with their shortcuts. Steps that run a folder stay as they are if the folder's tab is exported as
 * well.
 */
async function addWorkflows(
  { cp, store, catalog }: CPWorkflowTab,
  contents: BundleContents,
  tabIds: readonly string[],
): Promise<UnknownRecord> {
  // Hides the tabs that are exported as a whole. With tabIds of "items" and "workflow",
  // getTab('items') gives null, so a step that runs an item folder can't be resolved into cards,
  // while getTab('postfx') still answers from the catalog.
  const notExported = { getTab: (tabId: string) => (tabIds.includes(tabId) ? null : catalog.getTab(tabId)) }
  const scripts = await exportableWorkflows({ cp }, store.listScripts(), notExported)
  // Reads the audio files while the scripts still contain their music paths. The paths are removed
  // only in the returned copies, so this order matters.
  for (const asset of scripts.flatMap(audioAssetsOf)) contents.addAsset(asset)
  // Adds cards that the workflows need even if the user didn't choose their tab. Without this, an
  // export of workflows alone would arrive without its cards.
  for (const resource of neededResources({ catalog, cp }, scripts, targetsOf({ catalog }, scripts))) {
    contents.addWithFile(resource.moduleId ?? '', resource)
  }
  const activeScriptId = store.getActiveScriptId()
  return { scripts: scripts.map(withoutMusicPaths), activeScriptId, ...store.exportLayout() }
}
