/*
 * Takes a preset's workflow from its package to the user's list: it reads the workflow, installs
 * the assets, adapts the references, copies the music and stores the result. The order matters,
 * because adapting needs the records of the installation, and storing needs the paths of the
 * copied music. An unreadable workflow or an unavailable tab ends the import, whereas assets or
 * music that fail only cause a warning.
 */
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { openToast, showError, showSuccess } from '../../../utils/toast.ts'
import { importScriptObject } from '../../control-panel/share/workflows/import-script.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import type { CPWorkflowTab } from '../../control-panel/workflow/workflow-tab.ts'
import { attachRegistryToLivePreset } from '../asset-registry.ts'
import { warnAboutMissingAssets } from '../install/missing-assets.ts'
import type { LivePresetsPage } from '../live-presets-page.ts'
import { resourceConfigsFromLivePreset } from '../resources/preset-configs.ts'
import { workflowItemSceneBindingAssetIds } from '../show/install-domains.ts'
import { packagedWorkflow } from '../show/packaged-workflow.ts'
import { showPanelTab } from '../view/show-panel-tab.ts'
import { withOwnMusic } from './own-music.ts'
import { prepareWorkflowForImport } from './own-workflow.ts'
import { nameForEditing } from './workflow-name.ts'

/**
 * Copies a preset's workflow to the user's own workflows and opens it in the editor. Null after a failure, which the
 * user has been shown.
 */
export async function importForEditing(
  page: LivePresetsPage,
  listed: LivePresetSummary,
): Promise<WorkflowScript | null> {
  const { livePresetId, packageId, title } = listed
  const answer = await apiService.officialLivePresetWorkflow({ livePresetId, packageId })
  const packaged = answer.success ? packagedWorkflow(answer.workflow) : null
  if (!packaged) return showImportError(reasonOf(answer) || i18n.t('livePresets.workflowReadFailed'))
  // A preset that comes with the answer is preferred to the listed one. The ids stored with the
  // import are still those of the listed preset.
  const preset = attachRegistryToLivePreset(answer.livePreset ?? listed, page.assetRegistry)
  // The tab is also the host that stores the workflow, so it is needed before any asset is
  // installed.
  const host = await openWorkflowTab(page)
  if (!host) return showImportError(i18n.t('livePresets.workflowTabUnavailable'))

  const closeProgressToast = openToast(i18n.t('livePresets.installingRuntimeAssets'), 'info')
  const requiredManagedAssetIds = workflowItemSceneBindingAssetIds(packaged, preset)
  // `finally` closes the progress message even if the installation rejects, so it can't stay on
  // the screen.
  const installed = await page
    .installLivePresetDependencies(preset, { requiredManagedAssetIds })
    .finally(closeProgressToast)
  const { installedAssets, failures, protectedFailures, blockingFailures } = installed
  // The lists are joined so that the user gets one warning with the total. Even blocking failures
  // don't stop a copy for editing.
  warnAboutMissingAssets([...failures, ...protectedFailures, ...blockingFailures])
  // Read after the installation has been awaited, so that workflows added in the meantime count
  // too.
  const usedNames = new Set(host.store.listScripts().map(({ name }) => name))
  const prepared = prepareWorkflowForImport(packaged, preset, usedNames, installedAssets)
  const source = 'official_live_preset'
  const script = await importScriptObject(host, await withOwnMusic(prepared), {
    manifest: {
      schema: 'cp_bundle',
      type: 'official_live_preset_workflow',
      source,
      livePreset: preset,
      resourceConfigs: resourceConfigsFromLivePreset(preset, { installedAssets }),
    },
    nameBase: nameForEditing(prepared.name),
    importSuffix: false,
    meta: { source, importedFromLivePreset: true, packageId, livePresetId, livePresetTitle: title },
    silent: true,
    launchEncryptedModels: false,
  })
  if (!script) return null
  // Uses the stored name, which can differ from the requested one: a second "Concert" is stored as
  // "Concert 2".
  showSuccess(i18n.t('livePresets.importedToWorkflow', { name: script.name }))
  // The user can have changed tabs during the installation, so the workflow tab is shown again.
  await openWorkflowTab(page)
  return script
}

function showImportError(message: string): null {
  showError(message)
  return null
}

/** Opens the workflow tab. A failure is only logged, since the workflow can be stored without showing it. */
async function openWorkflowTab({ cp }: LivePresetsPage): Promise<CPWorkflowTab | undefined> {
  try {
    await showPanelTab(cp, 'workflow')
  } catch (error) {
    console.warn('[LivePreset] open workflow tab failed:', error)
  }
  // Outside the `try` block, so that the tab is returned even if showing it has failed.
  return cp.getTab('workflow')
}
