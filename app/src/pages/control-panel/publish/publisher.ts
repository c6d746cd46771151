/*
 * Leads a creator from the workflow tab to a finished package. `exportLivePresetPackage` checks
 * permission, reads the lists, opens the dialog and hands the chosen workflows to `publish`, which
 * builds the request, sends it to the backend and reports the result. The ids of the previous
 * version are loaded before the build, and the new ones are saved only after the backend reports
 * success, so a cancelled or failed export leaves the stored data as it was.
 */
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import { accountPage } from '../../account/account-page.ts'
import { whileBusy, whileTransferring } from '../share/busy-overlay.ts'
import { leftOutTexts, missingText, namesByReason, showExported } from '../share/outcome.ts'
import { readListsOf, unavailableTabs } from '../share/read-lists.ts'
import type { ShareHost } from '../share/workflows/share-host.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import { checkCreatorPublishAllowed } from './creator-check.ts'
import { showLivePresetPublishDialog } from './dialog/publish-dialog.ts'
import type { LivePresetPublishOptions } from './options.ts'
import { type BuiltPackage, buildPackage, type PackageHost, packageIdOf } from './package.ts'
import { loadAssetOwners, saveAssetOwners } from './storage/asset-rules.ts'
import { loadLivePresetPublishMeta, saveLivePresetPublishMeta } from './storage/publish-meta.ts'

/** The members of the workflow tab that publishing uses. */
export type PublishHost = PackageHost & Pick<ShareHost, 'cp' | 'store' | '_currentScript'>

/** Lets the creator choose workflows and exports them as a package of live presets. */
export async function exportLivePresetPackage(host: PublishHost): Promise<void> {
  const listed = host.store.listScripts()
  // With no workflow open, the first in the list takes its place.
  const primary = host._currentScript() ?? listed[0]
  if (!primary) return showWarning(i18n.t('publish.noWorkflow'))
  // Comes before the lists are read and the dialog opens, so a refused user goes straight to the
  // account page.
  const decision = checkCreatorPublishAllowed()
  if (!decision.allowed) {
    showWarning(decision.message)
    await accountPage.open()
    return
  }
  // An open workflow can be offered even if the list is empty.
  const offered = listed.length > 0 ? listed : [primary]
  await whileBusy(i18n.t('publish.reading'), () => readListsFor(host, offered))
  const options = await showLivePresetPublishDialog(host, primary, offered)
  if (!options) return
  const ids = options.scriptIds.length > 0 ? options.scriptIds : [primary.id]
  // Keeps the order of `offered`, not that of the ids: for workflows A and B, the choice [B, A]
  // still gives [A, B]. The first one can supply the package name and fills the request's single
  // `workflow`.
  const chosen = offered.filter(({ id }) => ids.includes(id))
  if (chosen.length === 0) return showWarning(i18n.t('publish.noneChosen'))
  await whileTransferring(i18n.t('publish.exporting'), () => publish(host, chosen, options))
}

async function publish(
  host: PublishHost,
  scripts: readonly WorkflowScript[],
  options: LivePresetPublishOptions,
): Promise<void> {
  // Reload the lists, since the dialog may have been open for a long time
  await readListsFor(host, scripts)
  // Must get the same scripts and options as `buildPackage`, so that both arrive at the same
  // package id and the presets keep their published ids.
  const { presets } = loadLivePresetPublishMeta(packageIdOf(scripts, options))
  const built = buildPackage(host, scripts, options, { owners: loadAssetOwners(), presets })
  const answer = await apiService.officialPackageExport(built.request)
  // Checked before `success`, since a cancelled answer isn't successful either and would be
  // reported as a failure.
  if (answer.cancelled) return showWarning(i18n.t('publish.cancelled'))
  if (!answer.success) return showWarning(reasonOf(answer) || i18n.t('publish.failed'))
  // Done before the check for skipped files, because an incomplete package has been written all
  // the same and its ids must last into the next version.
  storePublished(built, options)
  const { outputPath, assetCount, skippedCount, skippedAssets } = answer
  if (skippedCount === 0 && built.missing.length === 0) {
    const done = i18n.t('publish.done', { path: outputPath, presets: scripts.length, assets: assetCount })
    return showExported(done, answer, leftOutTexts(answer))
  }
  const skipped = skippedAssets.map(({ assetId, reason }) => {
    return { name: built.titles.get(assetId) || assetId || 'asset', reason: reason || 'skipped' }
  })
  // If a list couldn't be read, a missing target may still exist. All missing names are then
  // reported as unread rather than gone, even if just one tab is unavailable, so one of the two
  // lists below is always empty.
  const unavailable = await unavailableTabs(host.cp, modulesOf(scripts))
  const unread = unavailable.length > 0 ? built.missing : []
  const gone = unavailable.length > 0 ? [] : built.missing.map(name => ({ name, reason: i18n.t('publish.assetGone') }))
  showExported(i18n.t('publish.incomplete'), answer, [
    ...namesByReason([...skipped, ...gone]).map(({ names, reason }) => `${names}: ${reason}`),
    missingText('cp.share.unread', unread),
    ...leftOutTexts(answer),
  ])
}

function readListsFor({ cp }: PublishHost, scripts: readonly WorkflowScript[]): Promise<void> {
  return readListsOf(cp, modulesOf(scripts))
}

function modulesOf(scripts: readonly WorkflowScript[]): readonly string[] {
  // A module id is repeated for each step that uses it.
  return scripts.flatMap(({ steps }) => steps.map(({ moduleId }) => moduleId))
}

/** Stores the ids for the next version of the package. */
function storePublished({ packageId, presets, owners }: BuiltPackage, options: LivePresetPublishOptions): void {
  const presetOptions = { ...options.presetOptions }
  for (const { script, livePresetId } of presets) {
    // The final id goes last, since it may differ from the one asked for after being made unique.
    // Entries of workflows outside this package stay as they are.
    presetOptions[script.id] = { ...noTexts, ...presetOptions[script.id], livePresetId }
  }
  const primary = presets.find(({ script }) => script.id === options.primaryScriptId) ?? presets[0]
  const livePresetId = primary?.livePresetId ?? options.livePresetId
  // The workflow for which the dialog was opened may not be in the package
  const primaryScriptId = primary?.script.id ?? options.primaryScriptId
  // The named fields follow `...options` to replace what the dialog returned with the values used
  // in the package.
  saveLivePresetPublishMeta(packageId, { ...options, packageId, livePresetId, primaryScriptId, presetOptions })
  saveAssetOwners(owners)
}

/**
 * Defaults for a workflow without an entry of its own in `presetOptions`, so that stored entries
 * have all of these fields.
 */
const noTexts = {
  title: '',
  coverPath: '',
  previewPath: '',
  noteImagePath: '',
  authorNote: '',
  folderName: '',
  folderOrder: 0,
  displayOrder: 0,
  hasOwnOrder: false,
}
