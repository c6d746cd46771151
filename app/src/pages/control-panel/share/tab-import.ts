import type { UnknownRecord } from '../../../../../shared/records.ts'
import type { ImportedShare } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import type { TabId } from '../panel.ts'
import type { CPTabBase, TabShareImport } from '../tab-base.ts'
import { cpUserData, dataOf } from '../user-data.ts'
import { whileBusy } from './busy.ts'
import { withFreeShortcuts } from './free-shortcuts.ts'
import { chooseJsonFile, manifestIn } from './json-file.ts'
import { mergeFolders } from './merge-folders.ts'
import { type Names, renamed } from './names-here.ts'
import { importBundleFile } from './open-bundle.ts'

/** Takes in what somebody else has exported from the same tab, beside the user's own things. */
export async function importTab(tab: CPTabBase, tabId: TabId, options: TabShareImport): Promise<void> {
  const wish = {
    title: i18n.t('cp.share.importTitle'),
    busyText: i18n.t('cp.share.importing'),
    types: ['cp_tab_share'],
    tabId,
    label: '当前面板分享包',
  }
  const takeIn = (share: ImportedShare) => applyBundle(tab, tabId, options, share)
  if (await importBundleFile(tab, wish, options, takeIn)) await importManifestFile(tab, tabId, options)
}

async function applyBundle(tab: CPTabBase, tabId: TabId, options: TabShareImport, share: ImportedShare): Promise<void> {
  const { manifest, importedCount: imported, skippedCount: skipped } = share
  try {
    await whileBusy(i18n.t('cp.share.applying'), () => tab._applyImportedTabShare(tabId, manifest, options, share))
    const things = Array.isArray(manifest.resources) ? manifest.resources.length : 0
    showSuccess(i18n.t('cp.share.importSuccess', { things, imported, skipped }))
  } catch (error) {
    console.error('[CP] share import:', error)
    showWarning(i18n.t('cp.share.importFailed'))
  }
}

/** Settings alone, without any files. */
async function importManifestFile(tab: CPTabBase, tabId: TabId, options: TabShareImport): Promise<void> {
  const file = await chooseJsonFile()
  if (!file) return
  try {
    const isApplied = await whileBusy(i18n.t('cp.share.importingConfig'), async () => {
      return tab._applyImportedTabShare(tabId, await manifestIn(file), options)
    })
    if (isApplied) showSuccess(i18n.t('cp.share.importConfigSuccess'))
  } catch (error) {
    console.error('[CP] share manifest:', error)
    showWarning(i18n.t('cp.share.invalidJson'))
  }
}

/**
 * Gives the ids that the bundle's folders have here, where they differ, or null for the manifest of another tab. A damaged
 * one fails before anything is changed.
 */
export async function applyTabShare(
  tab: CPTabBase,
  tabId: TabId,
  manifest: UnknownRecord,
  { folderStore, folderKey, afterImport }: TabShareImport,
  share: ImportedShare,
): Promise<Names | null> {
  if (!isShareOf(tabId, manifest)) {
    showWarning('分享文件与当前面板不匹配')
    return null
  }
  const { config, folders, resourceConfigs } = manifest
  if (config) dataOf(tabId, config)
  // Camera folders come with their ids; the ones of the same name then find them there
  await tab._applyImportedResourceConfigs(tabId, Array.isArray(resourceConfigs) ? resourceConfigs : [])
  const names = folderStore ? mergeFolders(folderStore, folderKey, folders) : noNames
  if (config) cpUserData.importTab(tabId, withFreeShortcuts(renamed(config, names)))
  await afterImport(manifest, share)
  return names
}

const noNames: Names = new Map()

function isShareOf(tabId: string, manifest: UnknownRecord): boolean {
  return manifest.type === 'cp_tab_share' && manifest.tabId === tabId
}
