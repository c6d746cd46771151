import { recordOf, textOf, type UnknownRecord, valuesIn } from '../../../../../shared/records.ts'
import type { ImportedBundle } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { TabId } from '../panel.ts'
import type { CPTabBase, TabFolders, TabShareImport } from '../tab-base.ts'
import { cpUserData, requireTabData } from '../user-data.ts'
import { whileBusy } from './busy-overlay.ts'
import { withFreeShortcuts } from './free-shortcuts.ts'
import { notesOn } from './import-notes.ts'
import { cardIdOf, type ImportedNames, noNames, renamed } from './imported-names.ts'
import { chooseJsonFile, manifestIn } from './json-file.ts'
import { mergedMembers, mergeFolders } from './merge-folders.ts'
import { onlyForCards } from './only-for-cards.ts'
import { importBundleFile } from './open-bundle.ts'
import { missingText, showOutcome } from './outcome.ts'

/** Imports a bundle that was exported from the same tab. Keeps the user's own cards and settings. */
export async function importTab(tab: CPTabBase, tabId: TabId, options: TabShareImport): Promise<void> {
  const request = {
    title: i18n.t('cp.share.importTitle'),
    busyText: i18n.t('cp.share.importing'),
    types: ['cp_tab_share'],
    tabId,
    label: i18n.t('cp.share.packageOfPanel'),
  }
  const apply = (bundle: ImportedBundle) => applyBundle(tab, tabId, options, bundle)
  if (await importBundleFile(tab, request, options, apply)) await importManifestFile(tab, tabId, options)
}

async function applyBundle(
  tab: CPTabBase,
  tabId: TabId,
  options: TabShareImport,
  bundle: ImportedBundle,
): Promise<void> {
  const { manifest, importedCount: imported, skippedCount: skipped } = bundle
  try {
    await whileBusy(i18n.t('cp.share.applying'), () => tab._applyImportedTabShare(tabId, manifest, options, bundle))
    const things = Array.isArray(manifest.resources) ? manifest.resources.length : 0
    showOutcome(i18n.t('cp.share.importSuccess', { things, imported, skipped }), ...notesOn(tab.cp, bundle))
  } catch (error) {
    console.error('[CP] share import:', error)
    showWarning(i18n.t('cp.share.importFailed'))
  }
}

/** Imports a manifest that has only settings and no files. */
async function importManifestFile(tab: CPTabBase, tabId: TabId, options: TabShareImport): Promise<void> {
  const file = await chooseJsonFile()
  if (!file) return
  try {
    const { manifest, webPages } = await manifestIn(file)
    const isApplied = await whileBusy(i18n.t('cp.share.importingConfig'), () =>
      tab._applyImportedTabShare(tabId, manifest, options),
    )
    if (isApplied) showOutcome(i18n.t('cp.share.importConfigSuccess'), missingText('cp.share.foreignPages', webPages))
  } catch (error) {
    console.error('[CP] share manifest:', error)
    showWarning(i18n.t('cp.share.invalidJson'))
  }
}

/**
 * Applies a tab's bundle. Returns the new ids of folders that got another id, or null if the bundle is for another tab.
 * Throws before it changes anything if the data is damaged.
 */
export async function applyTabBundle(
  tab: CPTabBase,
  tabId: TabId,
  manifest: UnknownRecord,
  options: TabShareImport,
  bundle: ImportedBundle,
): Promise<ImportedNames | null> {
  if (!isBundleOf(tabId, manifest)) {
    showWarning(i18n.t('cp.share.otherPanel'))
    return null
  }
  const { config, folders, resourceConfigs } = onlySharedCards(manifest, bundle)
  if (config) requireTabData(tabId, config)
  // Add folders of cameras first. They keep their ids, so the folders below are merged with them
  const cards = await tab._applyImportedResourceConfigs(tabId, valuesIn(resourceConfigs))
  const { folderStore: store, afterImport } = options
  const target = store && { tabId, store, key: keyOfFolders(options, manifest, bundle) }
  const names = target ? mergeFolders(target, renamed(folders, cards)) : noNames
  if (config) cpUserData.importTab(tabId, withFreeShortcuts(renamed(renamed(config, cards), names)))
  await afterImport(manifest, bundle)
  return names
}

/** Keeps only settings of the shared cards. Earlier versions export the settings of all cards in the tab. */
function onlySharedCards(manifest: UnknownRecord, { imported, skipped }: ImportedBundle): UnknownRecord {
  const chosen = Array.isArray(manifest.resources) ? manifest.resources.map(recordOf) : []
  if (chosen.length === 0) return manifest
  const files = [...imported, ...skipped].map(({ domain, fileName = '' }) => cardIdOf(domain, fileName))
  const ids = [...chosen.map(({ resourceId }) => textOf(resourceId)), ...files]
  const folders = valuesIn(manifest.folders).map(recordOf)
  const members = folders
    .filter(({ id }) => ids.includes(textOf(id)))
    .flatMap(folder => mergedMembers([], folder.members))
  return { ...manifest, ...onlyForCards(manifest, new Set([...ids, ...members])) }
}

/**
 * Returns the key under which the folders are stored. Folders of expressions belong to a model, which may not be the
 * current one.
 */
function keyOfFolders(
  { folderStore, folderKey }: TabFolders,
  manifest: UnknownRecord,
  { imported, skipped }: ImportedBundle,
): string {
  if (!folderStore?.options.modelScoped) return folderKey
  const models = [...imported, ...skipped].filter(({ domain }) => domain === 'models')
  const ofBundle = textOf(manifest.folderKey) || (models.length === 1 ? textOf(models[0]?.id) : '')
  // A member of all objects, such as `constructor`, can't be a model's id
  return ofBundle === '' || ofBundle in {} ? folderKey : ofBundle
}

function isBundleOf(tabId: string, manifest: UnknownRecord): boolean {
  return manifest.type === 'cp_tab_share' && manifest.tabId === tabId
}
