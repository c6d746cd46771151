/*
 * Handles a bundle that was opened where its type doesn't belong. `redirectBundle` needs the
 * file's path and the user's consent, then `importByType` hands the path to the importer that fits
 * the bundle's type; otherwise a warning names the found and the expected kind. The readers at the
 * end take path, type and manifest from the answer itself or from its nested `data`.
 */
import { isRecord, recordOf, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { i18n } from '../../../services/i18n.ts'
import { inUserLanguage } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import * as cpUtils from '../cp-utils.ts'
import type { BundleImport, Panel, TabId } from '../panel.ts'
import type { CPTabBase } from '../tab-base.ts'
import { describeBundleType, describeTab } from './bundle-labels.ts'

/** The main process's answer for a file that the user has chosen. */
export type ChosenBundle = object

/** Imports a bundle that was opened in the wrong tab into the right one, if the user agrees. */
export async function redirectBundle(
  owner: CPTabBase | Panel,
  bundle: ChosenBundle,
  expectedLabel: string,
): Promise<void> {
  const bundlePath = selectedPath(bundle)
  // Without a path the file can't be opened again, so the user gets the warning without being
  // asked first.
  if (!bundlePath || !(await confirmRedirect(bundle, expectedLabel))) return warnMismatch(bundle, expectedLabel)
  // A tab reaches the panel through its `cp` member; a panel is used directly.
  await importByType('cp' in owner ? owner.cp : owner, bundle, bundlePath, expectedLabel)
}

export function confirmRedirect(bundle: ChosenBundle, expected: string): Promise<boolean> {
  const question = i18n.t('cp.share.wrongPlaceQuestion', { found: labelOf(bundle), expected })
  return cpUtils.showConfirmDialog(i18n, i18n.t('cp.share.wrongPlace'), question, i18n.t('cp.share.importThere'))
}

export function warnMismatch(bundle: ChosenBundle, expected: string): void {
  showWarning(i18n.t('cp.share.wrongPlaceRefused', { found: labelOf(bundle), expected }))
}

/**
 * Imports the bundle where its type belongs. Opens the file again. If its type is still unexpected, only a warning is
 * shown.
 */
export async function importByType(
  panel: Panel,
  bundle: ChosenBundle,
  bundlePath: string,
  expectedLabel: string,
): Promise<void> {
  const entry: BundleImport = { bundlePath, skipMismatchRedirect: true }
  switch (actualType(bundle)) {
    case 'cp_control_panel_share':
      return panel.importControlPanelShare(entry)
    case 'cp_workflow_share':
    case 'cp_workflow_list_share':
      return panel.getTab('workflow')?._importWorkflow(entry)
    case 'cp_tab_share': {
      const { tabId } = actualManifest(bundle)
      // The id comes from the bundle's manifest and the cast checks nothing, so an unknown tab has
      // to be handled below.
      const tab = panel.getTab(tabId as TabId)
      if (!tab) return showWarning(i18n.t('cp.share.noSuchPanel', { tab: inUserLanguage(describeTab(tabId)) }))
      // `entry` is spread last, so that its path and flag win over the tab's own share options.
      return tab.importTabShare(tabId as TabId, { ...tab._shareOptions(), ...entry })
    }
    // Bundles without a readable type end here too.
    default:
      return warnMismatch(bundle, expectedLabel)
  }
}

function labelOf(bundle: ChosenBundle): string {
  return inUserLanguage(describeBundleType(actualType(bundle), actualManifest(bundle)))
}

export function selectedPath(bundle: ChosenBundle): string {
  // Copying into a record allows reading members that the type `object` doesn't declare. The first
  // path that isn't empty wins.
  const { selectedFilePath, filePath, data }: UnknownRecord = { ...bundle }
  return textOf(selectedFilePath) || textOf(filePath) || textOf(recordOf(data).selectedFilePath)
}

export function actualType(bundle: ChosenBundle): string {
  const { bundleType, manifest, data }: UnknownRecord = { ...bundle }
  // The answer's own type goes before the manifest's, and the nested one is the last resort.
  return textOf(bundleType) || textOf(recordOf(manifest).type) || textOf(recordOf(data).bundleType)
}

export function actualManifest(bundle: ChosenBundle): UnknownRecord {
  // A manifest that isn't a record is ignored in favour of the one in `data`.
  const { manifest, data }: UnknownRecord = { ...bundle }
  return isRecord(manifest) ? manifest : recordOf(recordOf(data).manifest)
}
