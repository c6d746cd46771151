/*
 * Lets the user pick workflows and folders from the stored list and exports them as one bundle.
 * The dialog's answer is reduced to scripts and folder ids, which are then prepared, resolved to
 * resources and described in a manifest next to the asset list. The tab lists have to be read
 * before the scripts are prepared, because folders and targets are looked up in the host's
 * catalog. The manifest is built from prepared copies, while the closing report on missing things
 * looks at the scripts as they are stored. The two sanitizing functions decide what leaves this
 * computer with a script.
 */
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showWarning } from '../../../../utils/toast.ts'
import { CPResourceProtocol } from '../../resource-protocol.ts'
import { nameOf } from '../../workflow/list/script-list.ts'
import type { RootEntry } from '../../workflow/script-store.ts'
import type { WorkflowMeta, WorkflowScript } from '../../workflow/workflow-records.ts'
import { audioAssetsOf, withoutMusicPaths } from '../bundle-assets.ts'
import { BundleContents } from '../bundle-contents.ts'
import { whileTransferring } from '../busy-overlay.ts'
import { readModelKindsBriefly } from '../model-files.ts'
import { showExported } from '../outcome.ts'
import { readListsOf } from '../read-lists.ts'
import { askWhatToShare, type IncludedFiles, type ShareRow } from '../selection-dialog.ts'
import { exportableWorkflows, modelsOfWorkflows, neededResources } from './exportable-workflows.ts'
import { missingTexts } from './missing-texts.ts'
import type { ShareHost } from './share-host.ts'
import { scriptStepResources } from './step-resources.ts'

/** Exports workflows that the user chooses, with everything that they need. */
export async function exportWorkflowList(host: ShareHost): Promise<void> {
  if (host.store.state.scripts.length === 0) return showWarning(i18n.t('workflow.noExportableWorkflows'))
  await readModelKindsBriefly(host.cp)
  const choice = await askForWorkflows(host)
  // A dismissed dialog ends the export silently, whereas a confirmed one without any workflow gets
  // a warning.
  if (!choice) return
  const { scripts } = choice
  if (scripts.length === 0) return showWarning(i18n.t('workflow.share.noneChosen'))
  // The bundle is built inside the callback, so the overlay also covers reading lists and
  // preparing scripts, not just the request.
  const answer = await whileTransferring(i18n.t('workflow.share.exportingList'), async () => {
    const title = i18n.t('workflow.exportListTitle')
    return apiService.cpExportShare({
      title,
      defaultName: 'workflow-list-share.zip',
      ...(await listBundle(host, choice)),
    })
  })
  if (answer.cancelled) return showWarning(i18n.t('cp.share.exportCancelled'))
  if (!answer.success) return showWarning(reasonOf(answer) || i18n.t('cp.share.exportFailed'))
  const done = i18n.t('workflow.share.listExported', { scripts: scripts.length, assets: answer.assetCount })
  showExported(done, answer, await missingTexts(host, scripts, answer))
}

export interface ChosenWorkflows extends IncludedFiles {
  readonly scripts: readonly WorkflowScript[]
  readonly folderIds: readonly string[]
}

async function askForWorkflows(host: ShareHost): Promise<ChosenWorkflows | null> {
  const { store } = host
  // One function serves all rows, so they share its card cache, and the next dialog starts with a
  // new one.
  const modelsOf = modelsOfWorkflows(host.cp)
  const rows = store.listRootEntries().map(entry => rowOf(entry, modelsOf))
  const choice = await askWhatToShare({
    title: i18n.t('workflow.exportListTitle'),
    assetsLabel: i18n.t('workflow.includeResolvedAssets'),
    rows,
    emptyText: i18n.t('workflow.noExportableWorkflows'),
  })
  if (!choice) return null
  // A folder row is replaced by its members, so its own id never gets in here. With script a and
  // folder f holding b and c, choosing a, f and c gives the ids a and c, and folderIds becomes f.
  // A chosen empty folder adds no script.
  const ids = new Set(
    rows
      .flatMap(row => row.members ?? [row])
      .filter(choice.isChosen)
      .map(({ id }) => id),
  )
  return {
    ...choice,
    scripts: store.listScripts().filter(({ id }) => ids.has(id)),
    folderIds: rows.filter(row => row.members && choice.isChosen(row)).map(({ id }) => id),
  }
}

interface WorkflowRow extends ShareRow {
  readonly id: string
  /**
   * Present for folders only, even for empty ones; its presence is what tells a folder from a
   * workflow.
   */
  readonly members?: readonly WorkflowRow[]
}

type ModelsOf = ReturnType<typeof modelsOfWorkflows>

function rowOf(entry: RootEntry, modelsOf: ModelsOf): WorkflowRow {
  if (entry.type === 'script') return scriptRow(entry.script, modelsOf)
  const { id, folder, scripts } = entry
  const note = i18n.t('workflow.workflowCount', { count: scripts.length })
  return {
    id,
    name: folder.name,
    note,
    icon: ['folder', '📁'],
    members: scripts.map(script => scriptRow(script, modelsOf)),
  }
}

function scriptRow(script: WorkflowScript, modelsOf: ModelsOf): WorkflowRow {
  const { id, steps } = script
  const note = i18n.t('workflow.stepCount', { count: steps.length })
  return { id, name: nameOf(script), note, models: modelsOf([script]) }
}

async function listBundle(host: ShareHost, choice: ChosenWorkflows) {
  const { scripts: chosen, folderIds, includeAssets, includedModels } = choice
  const ids = chosen.map(({ id }) => id)
  const steps = chosen.flatMap(script => script.steps)
  // Steps that later replace a folder step keep its moduleId, so the tabs of the original steps
  // cover them too.
  await readListsOf(
    host.cp,
    steps.map(({ moduleId }) => moduleId),
  )
  const scripts = await exportableWorkflows(host, chosen, host.catalog)
  const used = scriptStepResources(host, scripts)
  const contents = new BundleContents(host.cp)
  contents.includedModels = includedModels
  for (const resource of neededResources(host, scripts, used)) contents.add(resource.moduleId ?? '', resource)
  // Music is collected from scripts that still have their paths; the copies in the manifest lose
  // them.
  if (includeAssets) for (const asset of scripts.flatMap(audioAssetsOf)) contents.addAsset(asset)
  // An active workflow that isn't exported gives way to the first exported one: with ids a and c
  // and b active, a is written.
  const active = host.store.getActiveScriptId()
  const manifest = {
    schema: 'cp_bundle',
    type: 'cp_workflow_list_share',
    exportedAt: Date.now(),
    options: { includeAssets, assetMode: includeAssets ? 'external-files-required' : 'references-only' },
    protectionPolicy: { protectedPayloadsMayBeBundled: true },
    workflowScripts: {
      scripts: scripts.map(sanitizeWorkflowScriptForExport),
      activeScriptId: active && ids.includes(active) ? active : ids[0],
      ...host.store.exportLayout(ids, folderIds),
    },
    resourceConfigs: contents.resourceConfigs,
    expressionModel: contents.expressionModel,
    resources: used.map(CPResourceProtocol.exportManifest),
  }
  return { manifest, include_assets: includeAssets, assets: contents.assets }
}

/** Removes the workflow's shortcut, which is not shared. */
export function sanitizeWorkflowMetaForExport({ shortcut: _, ...meta }: WorkflowMeta): WorkflowMeta {
  return meta
}

export function sanitizeWorkflowScriptForExport(script: WorkflowScript): WorkflowScript {
  // The meta comes after the spread so that it replaces the cloned one, which still has the
  // shortcut. It is a shallow copy, so its nested values are shared with the given script.
  return { ...structuredClone(withoutMusicPaths(script)), meta: sanitizeWorkflowMetaForExport(script.meta) }
}
