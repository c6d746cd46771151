import { isRecord, recordOf, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { i18n } from '../../../services/i18n.ts'
import { inUserLanguage } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import * as cpUtils from '../cp-utils.ts'
import type { BundleImport, Panel, TabId } from '../panel.ts'
import type { CPTabBase, TabShareImport } from '../tab-base.ts'
import { describeBundleType, describeTab } from './bundle-labels.ts'

/** What the main process answers about a chosen file. */
export type ChosenBundle = object

/** Knows what a bundle is that was opened in the wrong place, and brings it to the right one. */
export const CPShareImportCoordinator = {
  describeBundleType,
  describeTab,

  selectedPath(bundle: ChosenBundle): string {
    const { selectedFilePath, filePath, data }: UnknownRecord = { ...bundle }
    return textOf(selectedFilePath) || textOf(filePath) || textOf(recordOf(data).selectedFilePath)
  },

  actualType(bundle: ChosenBundle): string {
    const { bundleType, manifest, data }: UnknownRecord = { ...bundle }
    return textOf(bundleType) || textOf(recordOf(manifest).type) || textOf(recordOf(data).bundleType)
  },

  actualManifest(bundle: ChosenBundle): UnknownRecord {
    const { manifest, data }: UnknownRecord = { ...bundle }
    return isRecord(manifest) ? manifest : recordOf(recordOf(data).manifest)
  },

  /** Always true: the entry where the bundle was opened has nothing more to do. */
  async redirect(owner: CPTabBase | Panel, bundle: ChosenBundle, expectedLabel: string): Promise<true> {
    const bundlePath = CPShareImportCoordinator.selectedPath(bundle)
    if (bundlePath && (await CPShareImportCoordinator.confirmRedirect(owner, bundle, expectedLabel))) {
      await importAtItsPlace('cp' in owner ? owner.cp : owner, bundle, bundlePath, expectedLabel)
    } else {
      CPShareImportCoordinator.warnMismatch(bundle, expectedLabel)
    }
    return true
  },

  confirmRedirect(_owner: CPTabBase | Panel, bundle: ChosenBundle, expectedLabel: string): Promise<boolean> {
    const message = `你选择的是${labelOf(bundle)}，当前入口需要${inUserLanguage(expectedLabel)}。\n\n是否改为导入到正确的位置？`
    const texts = ['导入位置不匹配', message, '改为导入'].map(inUserLanguage) as [string, string, string]
    return cpUtils.showConfirmDialog({ t: key => i18n.t(key) }, ...texts)
  },

  warnMismatch(bundle: ChosenBundle, expectedLabel: string): void {
    const expected = inUserLanguage(expectedLabel)
    showWarning(`你选择的是${labelOf(bundle)}，这里需要${expected}。已取消导入，未应用这个包。`)
  },

  /** As the tab's own button imports. */
  defaultTabImportOptions(_tabId: string, tab: CPTabBase): TabShareImport {
    return tab._shareOptions()
  },
}

/** The file is opened anew, and a second surprise only warned of. */
export async function importAtItsPlace(
  panel: Panel,
  bundle: ChosenBundle,
  bundlePath: string,
  expectedLabel: string,
): Promise<void> {
  const entry: BundleImport = { bundlePath, skipMismatchRedirect: true }
  switch (CPShareImportCoordinator.actualType(bundle)) {
    case 'cp_control_panel_share':
      return panel.importControlPanelShare(entry)
    case 'cp_workflow_share':
    case 'cp_workflow_list_share':
      return panel.getTab('workflow')?._importWorkflow(entry)
    case 'cp_tab_share': {
      const { tabId } = CPShareImportCoordinator.actualManifest(bundle)
      const tab = panel.getTab(tabId as TabId)
      if (!tab) return showWarning(`当前版本找不到「${inUserLanguage(describeTab(tabId))}」面板，无法自动导入。`)
      const options = CPShareImportCoordinator.defaultTabImportOptions(String(tabId), tab)
      return tab.importTabShare(tabId as TabId, { ...options, ...entry })
    }
    default:
      return CPShareImportCoordinator.warnMismatch(bundle, expectedLabel)
  }
}

function labelOf(bundle: ChosenBundle): string {
  const { actualType, actualManifest } = CPShareImportCoordinator
  return inUserLanguage(describeBundleType(actualType(bundle), actualManifest(bundle)))
}

Object.assign(globalThis, { CPShareImportCoordinator })
