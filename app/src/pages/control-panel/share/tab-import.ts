import { recordOf, textOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { ImportedShare } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import type { TabId } from '../panel.ts'
import type { CPTabBase, TabFolders, TabShareImport } from '../tab-base.ts'
import { cpUserData, dataOf } from '../user-data.ts'
import { whileBusy } from './busy.ts'
import { withFreeShortcuts } from './free-shortcuts.ts'
import { notesOn } from './import-notes.ts'
import { chooseJsonFile, manifestIn } from './json-file.ts'
import { mergeFolders, united } from './merge-folders.ts'
import { cardIdOf, type Names, noNames, renamed } from './names-here.ts'
import { ofCards } from './of-cards.ts'
import { importBundleFile } from './open-bundle.ts'
import { tellOutcome } from './outcome.ts'

/** Takes in what somebody else has exported from the same tab, beside the user's own things. */
export async function importTab(tab: CPTabBase, tabId: TabId, options: TabShareImport): Promise<void> {
  const wish = {
    title: i18n.t('cp.share.importTitle'),
    busyText: i18n.t('cp.share.importing'),
    types: ['cp_tab_share'],
    tabId,
    label: i18n.t('cp.share.packageOfPanel'),
  }
  const takeIn = (share: ImportedShare) => applyBundle(tab, tabId, options, share)
  if (await importBundleFile(tab, wish, options, takeIn)) await importManifestFile(tab, tabId, options)
}

async function applyBundle(tab: CPTabBase, tabId: TabId, options: TabShareImport, share: ImportedShare): Promise<void> {
  const { manifest, importedCount: imported, skippedCount: skipped } = share
  try {
    await whileBusy(i18n.t('cp.share.applying'), () => tab._applyImportedTabShare(tabId, manifest, options, share))
    const things = Array.isArray(manifest.resources) ? manifest.resources.length : 0
    tellOutcome(i18n.t('cp.share.importSuccess', { things, imported, skipped }), ...notesOn(tab.cp, share))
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
  options: TabShareImport,
  share: ImportedShare,
): Promise<Names | null> {
  if (!isShareOf(tabId, manifest)) {
    showWarning(i18n.t('cp.share.otherPanel'))
    return null
  }
  const { config, folders, resourceConfigs } = aboutWhatCame(manifest, share)
  if (config) dataOf(tabId, config)
  // Camera folders come with their ids; the ones of the same name then find them there
  const cards = await tab._applyImportedResourceConfigs(tabId, Array.isArray(resourceConfigs) ? resourceConfigs : [])
  const { folderStore: store, afterImport } = options
  const place = store && { tabId, store, key: keyOfFolders(options, manifest, share) }
  const names = place ? mergeFolders(place, renamed(folders, cards)) : noNames
  if (config) cpUserData.importTab(tabId, withFreeShortcuts(renamed(renamed(config, cards), names)))
  await afterImport(manifest, share)
  return names
}

/** Earlier versions give away what the tab says of all its cards, also when a single one was chosen. */
function aboutWhatCame(manifest: UnknownRecord, { imported, skipped }: ImportedShare): UnknownRecord {
  const chosen = Array.isArray(manifest.resources) ? manifest.resources.map(recordOf) : []
  if (chosen.length === 0) return manifest
  const files = [...imported, ...skipped].map(({ domain, fileName = '' }) => cardIdOf(domain, fileName))
  const ids = [...chosen.map(({ resourceId }) => textOf(resourceId)), ...files]
  const folders = (Array.isArray(manifest.folders) ? manifest.folders : []).map(recordOf)
  const members = folders.filter(({ id }) => ids.includes(textOf(id))).flatMap(folder => united([], folder.members))
  return { ...manifest, ...ofCards(manifest, new Set([...ids, ...members])) }
}

/** Folders of expressions belong to one model, which need not be on stage. */
function keyOfFolders(
  { folderStore, folderKey }: TabFolders,
  manifest: UnknownRecord,
  { imported, skipped }: ImportedShare,
): string {
  if (!folderStore?.options.modelScoped) return folderKey
  const models = [...imported, ...skipped].filter(({ domain }) => domain === 'models')
  const ofBundle = textOf(manifest.folderKey) || (models.length === 1 ? textOf(models[0]?.id) : '')
  // What every object has, such as `constructor`, names no model
  return ofBundle === '' || ofBundle in {} ? folderKey : ofBundle
}

function isShareOf(tabId: string, manifest: UnknownRecord): boolean {
  return manifest.type === 'cp_tab_share' && manifest.tabId === tabId
}
