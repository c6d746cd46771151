/*
 * Applies an exported control panel on top of the user's own one. Cards and folders can get other
 * ids here than they had in the bundle, so each stage returns a map of ids, and withImportedNames
 * rewrites the next part of the manifest before that part is applied. This fixes the order:
 * settings of cards, then tabs with their folders, then workflows, which can refer to both. The
 * lists are reloaded once, after everything has been added.
 */
import { recordOf, type UnknownRecord, valuesIn } from '../../../../../../shared/records.ts'
import type { ImportedBundle } from '../../../../../bridge/control-panel.ts'
import { i18n } from '../../../../services/i18n.ts'
import { inUserLanguage } from '../../../../services/user-language.ts'
import { showWarning } from '../../../../utils/toast.ts'
import type { BundleImport, Panel, TabId } from '../../panel.ts'
import { requireTabData } from '../../user-data.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { describeBundleType } from '../bundle-labels.ts'
import { whileBusy } from '../busy-overlay.ts'
import { maybeLaunchImportedEncryptedModels } from '../encrypted-models.ts'
import { notesOn } from '../import-notes.ts'
import { type ImportedNames, type NamesByTab, withImportedNames } from '../imported-names.ts'
import { importBundleFile } from '../open-bundle.ts'
import { showOutcome } from '../outcome.ts'
import { readListsOf } from '../read-lists.ts'
import { applyImportedWorkflowResourceConfigs } from '../workflows/config-routing.ts'
import { addWorkflowList } from '../workflows/import-bundle.ts'

/** Imports an exported control panel. Keeps everything that the user has set up. */
export async function importPanel(panel: Panel, options: BundleImport = {}): Promise<void> {
  const request = {
    title: i18n.t('cp.controlShare.importTitle'),
    busyText: i18n.t('cp.controlShare.importing'),
    types: ['cp_control_panel_share'],
    label: inUserLanguage(describeBundleType('cp_control_panel_share')),
  }
  const isManifestFile = await importBundleFile(panel, request, options, bundle => applyBundle(panel, bundle))
  if (isManifestFile) showWarning(i18n.t('cp.share.importFailed'))
}

async function applyBundle(panel: Panel, bundle: ImportedBundle): Promise<void> {
  // Catches its own errors, so a failure while applying shows one warning and doesn't reject the
  // callback given to importBundleFile.
  try {
    const added = await whileBusy(i18n.t('cp.controlShare.applying'), () => applyPanelBundle(panel, bundle))
    // Counts the new workflows only. The numbers of imported and skipped files come from the
    // bundle.
    const count = added.length
    const { importedCount: imported, skippedCount: skipped } = bundle
    const key = count > 0 ? 'cp.controlShare.importedWithWorkflows' : 'cp.controlShare.importSuccess'
    showOutcome(i18n.t(key, { imported, skipped, count }), ...notesOn(panel, bundle, added))
  } catch (error) {
    console.error('[CP] import of the whole panel:', error)
    showWarning(i18n.t('cp.share.importFailed'))
  }
}

/** Applies the bundle and returns the new workflows. Ignores the exported state of the panel's window. */
async function applyPanelBundle(panel: Panel, bundle: ImportedBundle): Promise<readonly WorkflowScript[]> {
  const { resourceConfigs, tabs } = bundle.manifest
  const workflowTab = panel.getTab('workflow')
  // Check all tabs first, so that damaged data throws before anything has changed
  for (const [tabId, { config }] of recordsIn(recordOf(tabs))) if (config) requireTabData(tabId, config)
  // Add cameras first. They keep their ids, which the tab's folders use
  const configs = workflowTab ? valuesIn(resourceConfigs) : []
  // Without a workflow tab, no settings are applied and the map is empty, so no card is renamed in
  // the next step.
  const cardIds = workflowTab ? await applyImportedWorkflowResourceConfigs(workflowTab, configs) : new Map()
  // Splits the workflows off, because they aren't a tab and have to wait for the folder ids that
  // applyTabs returns.
  const { workflowScripts, ...records } = recordOf(withImportedNames({ tabs }, cardIds).tabs)
  const folderIds = await applyTabs(panel, records, bundle)
  await maybeLaunchImportedEncryptedModels(bundle, i18n.t('cp.models.encryptedImportLaunching'))
  const { expressionModel } = bundle.manifest
  // The whole list has already been applied above, so only the wind settings go on to the workflow
  // import.
  const winds = configs.filter(config => recordOf(config).domain === 'physicsWind')
  // The scripts already carry the new card ids. This second pass puts in the new folder ids.
  const manifest = { ...withImportedNames({ workflowScripts }, folderIds), resourceConfigs: winds, expressionModel }
  // The models were launched above, so the workflow import mustn't launch them again.
  const options = { launchEncryptedModels: false }
  const added = workflowTab ? await addWorkflowList(workflowTab, { ...bundle, manifest }, options) : []
  await readListsOf(panel, Object.keys(records))
  await panel.refresh('share-import')
  return added
}

/**
 * Applies the tabs' settings and returns the folders' ids on this computer. Ignores tabs that this control panel
 * doesn't have.
 */
async function applyTabs(panel: Panel, records: UnknownRecord, bundle: ImportedBundle): Promise<NamesByTab> {
  const folderIds = new Map<string, ImportedNames>()
  for (const [tabId, { config, folders, folderKey }] of recordsIn(records)) {
    const tab = panel.getTab(tabId as TabId)
    if (!tab) continue
    const manifest = { type: 'cp_tab_share', tabId, config, folders, folderKey }
    // Replaces the tab's own afterImport, which has to come after the spread to win. Reloading and
    // refreshing happen once for all tabs, at the end of applyPanelBundle.
    const options = { ...tab._shareOptions(), afterImport: () => {} }
    const ids = await tab._applyImportedTabShare(tabId as TabId, manifest, options, bundle)
    // A tab that returns no ids gets no entry, so references to its folders stay as they were in
    // the bundle.
    if (ids) folderIds.set(tabId, ids)
  }
  return folderIds
}

function recordsIn(records: UnknownRecord): readonly (readonly [tabId: string, record: UnknownRecord])[] {
  return Object.entries(records).map(([tabId, record]) => [tabId, recordOf(record)])
}
