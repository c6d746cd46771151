/*
 * Takes a chosen bundle, or a bare JSON manifest, to workflows in the user's store. A manifest
 * with a workflow list goes through addWorkflowList, which prepares the whole list before it
 * changes the store; any other goes through importScriptObject as a single workflow. Both paths
 * end in an outcome message with counts and notes, or in a warning if nothing could be added.
 */
import { valuesIn } from '../../../../../../shared/records.ts'
import type { ImportedBundle } from '../../../../../bridge/control-panel.ts'
import { i18n } from '../../../../services/i18n.ts'
import { showWarning } from '../../../../utils/toast.ts'
import type { BundleImport } from '../../panel.ts'
import type { CPTabBase } from '../../tab-base.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { whileBusy } from '../busy-overlay.ts'
import { notesOn } from '../import-notes.ts'
import { chooseJsonFile, manifestIn } from '../json-file.ts'
import { importBundleFile, withoutFiles } from '../open-bundle.ts'
import { showOutcome } from '../outcome.ts'
import { importScriptObject } from './import-script.ts'
import { mergeImportedWorkflowLayout } from './merge-layout.ts'
import { type PrepareOptions, prepareWorkflows, workflowListIn } from './prepare-workflows.ts'
import type { ShareHost } from './share-host.ts'

/** Lets the user choose a bundle, and adds its workflows to their own. */
export async function importWorkflow(host: ShareHost & CPTabBase, options: BundleImport = {}): Promise<void> {
  const request = {
    title: i18n.t('workflow.share.importTitle'),
    busyText: i18n.t('workflow.share.choosing'),
    types: ['cp_workflow_share', 'cp_workflow_list_share'],
    label: i18n.t('cp.share.packageOfWorkflows'),
  }
  // A truthy result sends the user on to the JSON picker; otherwise the import ends here, since
  // applyBundle has already handled the bundle and its errors.
  if (await importBundleFile(host, request, options, bundle => applyBundle(host, bundle))) await importJsonFile(host)
}

async function applyBundle(host: ShareHost, bundle: ImportedBundle): Promise<void> {
  try {
    await importBundle(host, bundle)
  } catch (error) {
    console.error('[Workflow] import:', error)
    showWarning(i18n.t('cp.share.importFailed'))
  }
}

/**
 * Lets errors through, so that each caller can word its own warning: applyBundle reports a failed
 * import, importJsonFile an invalid JSON.
 */
export async function importBundle(host: ShareHost, bundle: ImportedBundle): Promise<void> {
  const { manifest, importedCount: imported, skippedCount: existing } = bundle
  // An empty object counts as a list here too, so a list bundle without its list gets the message
  // for empty lists instead of being read as a single workflow.
  if (workflowListIn(manifest)) return importWorkflowListBundle(host, bundle)
  const options = { manifest, bundle, silent: true }
  // Silent, because the message below also has the counts and notes. A null result therefore has
  // to be reported here.
  const script = await importScriptObject(host, manifest.script ?? manifest.workflow, options)
  if (!script) return showWarning(i18n.t('cp.share.importFailed'))
  const done = i18n.t('workflow.share.imported', { name: script.name, imported, existing })
  showOutcome(done, ...notesOn(host.cp, bundle, [script]))
}

export async function importWorkflowListBundle(host: ShareHost, bundle: ImportedBundle): Promise<void> {
  const { importedCount: imported, skippedCount: existing } = bundle
  const scripts = workflowListIn(bundle.manifest)?.scripts
  const hasSome = Array.isArray(scripts) && scripts.length > 0
  const added = hasSome
    ? await whileBusy(i18n.t('workflow.share.importingList'), () => addWorkflowList(host, bundle))
    : []
  // The list is empty, or all of its workflows are damaged
  if (added.length === 0) return showWarning(i18n.t('workflow.share.empty'))
  const done = i18n.t('workflow.share.listImported', { count: added.length, imported, existing })
  showOutcome(done, ...notesOn(host.cp, bundle, added))
}

/** Adds the workflows of a bundle and returns them. Adds none before all of them are prepared. */
export async function addWorkflowList(
  host: ShareHost,
  bundle: ImportedBundle,
  options: PrepareOptions = {},
): Promise<readonly WorkflowScript[]> {
  const { store } = host
  const { scripts, activeScriptId, ...layout } = workflowListIn(bundle.manifest) ?? {}
  const prepared = await prepareWorkflows(host, valuesIn(scripts), bundle, options)
  // Order, folders and the active workflow still use the bundle's ids. If two workflows share an
  // old id, the later one gets its entries.
  const newIds = new Map(prepared.map(({ oldId, script }) => [oldId, script.id]))
  const added = prepared.map(({ script }) => script)
  // Must come before the merge, which puts the new ids into folders and order and then normalizes
  // the layout against the store.
  store.state.scripts.push(...added)
  mergeImportedWorkflowLayout(host, layout, newIds, added)
  // If the bundle's active workflow wasn't added, the first added one opens. If none was added,
  // the user's active workflow stays.
  const active = newIds.get(String(activeScriptId)) ?? added[0]?.id
  if (active) store.setActiveScriptId(active)
  host._renderWithScroll()
  return added
}

/** Imports workflows from a manifest that has no files. */
async function importJsonFile(host: ShareHost): Promise<void> {
  const file = await chooseJsonFile()
  if (!file) return
  try {
    const { manifest, webPages } = await whileBusy(i18n.t('workflow.share.importingJson'), () => manifestIn(file))
    await importBundle(host, { ...withoutFiles(manifest), webPages })
  } catch (error) {
    console.error('[Workflow] import of a manifest:', error)
    showWarning(i18n.t('workflow.share.invalidJson'))
  }
}
