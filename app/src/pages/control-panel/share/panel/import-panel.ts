import { recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import type { ImportedShare } from '../../../../../bridge/control-panel.ts'
import { i18n } from '../../../../services/i18n.ts'
import { inUserLanguage } from '../../../../services/user-language.ts'
import { showWarning } from '../../../../utils/toast.ts'
import type { BundleImport, Panel, TabId } from '../../panel.ts'
import { dataOf } from '../../user-data.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { describeBundleType } from '../bundle-labels.ts'
import { whileBusy } from '../busy.ts'
import { maybeLaunchImportedEncryptedModels } from '../encrypted-models.ts'
import { notesOn } from '../import-notes.ts'
import { type Names, type NamesByTab, withNamesHere } from '../names-here.ts'
import { importBundleFile } from '../open-bundle.ts'
import { lackText, tellOutcome } from '../outcome.ts'
import { readListsOf } from '../read-lists.ts'
import { missingHere } from '../workflows/annotate.ts'
import { applyImportedWorkflowResourceConfigs } from '../workflows/config-routing.ts'
import { addWorkflowList } from '../workflows/import-bundle.ts'

/** Takes in what somebody has exported from his whole panel, beside the user's own things. */
export async function importPanel(panel: Panel, options: BundleImport = {}): Promise<void> {
  const wish = {
    title: i18n.t('cp.controlShare.importTitle'),
    busyText: i18n.t('cp.controlShare.importing'),
    types: ['cp_control_panel_share'],
    label: inUserLanguage(describeBundleType('cp_control_panel_share')),
  }
  const isManifestFile = await importBundleFile(panel, wish, options, share => takeInPanel(panel, share))
  if (isManifestFile) showWarning(i18n.t('cp.share.importFailed'))
}

async function takeInPanel(panel: Panel, share: ImportedShare): Promise<void> {
  try {
    const added = await whileBusy(i18n.t('cp.controlShare.applying'), () => applyPanelShare(panel, share))
    const count = added.length
    const { importedCount: imported, skippedCount: skipped } = share
    const key = count > 0 ? 'cp.controlShare.importedWithWorkflows' : 'cp.controlShare.importSuccess'
    tellOutcome(
      i18n.t(key, { imported, skipped, count }),
      lackText('cp.share.notHere', missingHere(added)),
      ...notesOn(panel, share),
    )
  } catch (error) {
    console.error('[CP] import of the whole panel:', error)
    showWarning(i18n.t('cp.share.importFailed'))
  }
}

/** Gives the new workflows. The bundle's state of the panel stays its giver's. */
async function applyPanelShare(panel: Panel, share: ImportedShare): Promise<readonly WorkflowScript[]> {
  const { resourceConfigs, tabs } = share.manifest
  const workflowTab = panel.getTab('workflow')
  // A damaged one changes nothing
  for (const [tabId, { config }] of recordsIn(recordOf(tabs))) if (config) dataOf(tabId, config)
  // Cameras and their folders keep their ids, so they must be there before folders of the same name
  const configs = workflowTab && Array.isArray(resourceConfigs) ? resourceConfigs : []
  const cardIds = workflowTab ? await applyImportedWorkflowResourceConfigs(workflowTab, configs) : new Map()
  const { workflowScripts, ...records } = recordOf(withNamesHere({ tabs }, cardIds).tabs)
  const folderIds = await applyTabs(panel, records, share)
  await maybeLaunchImportedEncryptedModels(share, i18n.t('cp.models.encryptedImportLaunching'))
  const { expressionModel } = share.manifest
  const winds = configs.filter(config => recordOf(config).domain === 'physicsWind')
  const manifest = { ...withNamesHere({ workflowScripts }, folderIds), resourceConfigs: winds, expressionModel }
  const options = { launchEncryptedModels: false }
  const added = workflowTab ? await addWorkflowList(workflowTab, { ...share, manifest }, options) : []
  await readListsOf(panel, Object.keys(records))
  await panel.refresh('share-import')
  return added
}

/** Gives the ids that the folders have here. Tabs that this panel does not have are left out. */
async function applyTabs(panel: Panel, records: UnknownRecord, share: ImportedShare): Promise<NamesByTab> {
  const folderIds = new Map<string, Names>()
  for (const [tabId, { config, folders, folderKey }] of recordsIn(records)) {
    const tab = panel.getTab(tabId as TabId)
    if (!tab) continue
    const manifest = { type: 'cp_tab_share', tabId, config, folders, folderKey }
    const options = { ...tab._shareOptions(), afterImport: () => {} }
    const ids = await tab._applyImportedTabShare(tabId as TabId, manifest, options, share)
    if (ids) folderIds.set(tabId, ids)
  }
  return folderIds
}

function recordsIn(records: UnknownRecord): readonly (readonly [tabId: string, record: UnknownRecord])[] {
  return Object.entries(records).map(([tabId, record]) => [tabId, recordOf(record)])
}
