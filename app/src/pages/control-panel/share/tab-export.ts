/*
 * Collects the cards of one tab, lets the user tick some of them if asked to, and sends a manifest
 * with a list of assets to the API service. The choice travels as one object, made either by a
 * dialog or by taking everything, so the later steps don't depend on how it came about. One
 * `BundleContents` gathers assets, expression data and settings while cards are added to it, so
 * its results are read after the last card. The dialogs for cards and for models build rows of the
 * same shape and share the step that turns ticked rows back into cards.
 */
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { Folder } from '../folder-store.ts'
import type { Panel, TabId } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { CPResourceProtocol } from '../resource-protocol.ts'
import type { CPTabBase, TabFolders, TabShareExport } from '../tab-base.ts'
import { cpUserData } from '../user-data.ts'
import { kindLabel, shownName, workflowModuleLabel } from '../workflow/editor/step-display.ts'
import { BundleContents } from './bundle-contents.ts'
import { whileTransferring } from './busy-overlay.ts'
import { withFolderMembers } from './folder-members.ts'
import { kindOfCard, type ModelKind, modelFilesOf, readModelKindsBriefly } from './model-files.ts'
import { onlyForCards } from './only-for-cards.ts'
import { leftOutTexts, missingText, showExported } from './outcome.ts'
import { unavailableTabs } from './read-lists.ts'
import { askWhatToShare, type IncludedFiles, type ShareRow } from './selection-dialog.ts'

/** Exports a tab's cards, folders and settings into a file. */
export async function exportTab(tab: CPTabBase, tabId: TabId, options: TabShareExport): Promise<void> {
  const offered = tab.listWorkflowResources()
  // Read the current model now: it may have changed when the user is done with the dialog
  const contents = new BundleContents(tab.cp)
  await readModelKindsBriefly(tab.cp)
  const choice = options.advanced ? await tab._showShareSelectionDialog(tabId, offered) : everything(offered)
  // Null means that the user cancelled, which ends the export silently. An empty choice gets a
  // warning instead.
  if (!choice) return
  if (choice.resources.length === 0) return showWarning(i18n.t('cp.share.noneChosen'))
  const answer = await whileTransferring(i18n.t('cp.share.exporting'), () =>
    apiService.cpExportShare({
      title: i18n.t('cp.share.exportTitle'),
      defaultName: `${tabId}-share.zip`,
      ...tabBundle(tab, tabId, contents, options, choice),
    }),
  )
  if (answer.cancelled) return showWarning(i18n.t('cp.share.exportCancelled'))
  if (!answer.success) return showWarning(reasonOf(answer) || i18n.t('cp.share.exportFailed'))
  // Scenes of nothing but web pages are chosen but not shared. With 10 chosen cards and 2 such
  // scenes, the message says 8.
  const things = choice.resources.length - (answer.scenesOfWebPages?.length ?? 0)
  // Asked after a successful export, so an unread tab adds a warning but doesn't stop the export.
  const unread = (await unavailableTabs(tab.cp, [tabId])).map(id => workflowModuleLabel(id))
  const problems = [missingText('cp.share.unread', unread), ...leftOutTexts(answer)]
  showExported(i18n.t('cp.share.exportSuccess', { things, count: answer.assetCount }), answer, problems)
}

/**
 * `resources` holds what was chosen, before the members of folders are added.
 */
export interface ChosenResources extends IncludedFiles {
  readonly resources: readonly TabResource[]
}

export function everything(resources: readonly TabResource[]): ChosenResources {
  return { resources, includeAssets: true, includedModels: [] }
}

/** Lets the user choose cards to share. Null if they cancel. */
export function askForResources(
  panel: Panel,
  resources: readonly TabResource[],
  isTicked: (resource: TabResource) => boolean = () => true,
): Promise<ChosenResources | null> {
  return askForRows(
    resources.map(resource => ({
      ...rowOf(resource, isTicked(resource)),
      models: modelFilesOf(panel, [resource]),
    })),
  )
}

/**
 * Lets the user choose models and folders of models. Null if they cancel. A ticked model is shared with its files, so
 * none is ticked at first.
 */
export function askForModels(
  tab: Pick<CPTabBase, 'getWorkflowFolderResources'>,
  resources: readonly TabResource[],
): Promise<ChosenResources | null> {
  const rows = resources.map((resource): ResourceRow => {
    // Looking for members of each model would delay the dialog
    if (resource.type === 'model') return modelRow(resource)
    // Members are looked up by id among `resources`, so that their rows hold the very objects of
    // the list. The filter for `inFolders` compares objects and would miss copies.
    const memberIds = new Set(tab.getWorkflowFolderResources(resource.id).map(({ id }) => id))
    const members = resources.filter(({ id }) => memberIds.has(id))
    if (members.length === 0) return rowOf(resource, false)
    return { ...rowOf(resource, false), icon: ['folder', '📁'], members: members.map(modelRow) }
  })
  // A model in a folder appears only below that folder. Models A and B with a folder F that
  // contains A give the rows B and F, with A inside F.
  const inFolders = new Set(rows.flatMap(({ members = [] }) => members.map(({ resource }) => resource)))
  return askForRows(
    rows.filter(({ resource }) => !inFolders.has(resource)),
    ['plain', 'encrypted'],
  )
}

/**
 * Names the model itself as the row's files. A member of another type gets a plain row.
 */
function modelRow(resource: TabResource): ResourceRow {
  const row = rowOf(resource, false)
  const { id, type } = resource
  return type === 'model' ? { ...row, models: [{ id, name: row.name, kind: kindOfCard(resource) }] } : row
}

interface ResourceRow extends ShareRow {
  readonly resource: TabResource
  readonly members?: readonly ResourceRow[]
}

/**
 * The user's alias wins, then the card's name, then its id.
 */
function rowOf(resource: TabResource, isTicked: boolean): ResourceRow {
  const { moduleId = '', type, id, name } = resource
  // Show the name that the card has in the tab
  const shown = cpUserData.getAlias(moduleId, id) || shownName(type, name || id)
  return { name: shown, note: kindLabel(resource), isTicked, resource }
}

async function askForRows(
  rows: readonly ResourceRow[],
  includedKinds: readonly ModelKind[] = [],
): Promise<ChosenResources | null> {
  const choice = await askWhatToShare({
    title: i18n.t('cp.share.selectExportContent'),
    assetsLabel: i18n.t('cp.share.includeAssets'),
    rows,
    emptyText: i18n.t('cp.share.noResources'),
    includedKinds,
  })
  if (!choice) return null
  // A folder and its members are tested separately, so a folder can come back with just some of
  // its members. `withChosenMembers` relies on that.
  const all = rows.flatMap(row => [row, ...(row.members ?? [])])
  // A card can be in several folders
  return { ...choice, resources: [...new Set(all.filter(choice.isChosen).map(({ resource }) => resource))] }
}

/**
 * Assets and settings cover the chosen cards and the members of chosen folders, while `resources`
 * in the manifest lists just the chosen cards.
 */
function tabBundle(
  tab: CPTabBase,
  tabId: TabId,
  contents: BundleContents,
  folders: TabFolders,
  { resources, includeAssets, includedModels }: ChosenResources,
) {
  const toShare = withChosenMembers(tab, resources)
  // Set before the first `add`, so that the list is in place while cards are gathered.
  contents.includedModels = includedModels
  for (const resource of toShare) contents.add(tabId, resource)
  const [config, shared, { resourceConfigs }] = [cpUserData.exportTab(tabId), sharedFolders(folders), contents]
  // The order of the spreads matters: what `onlyForCards` returns replaces the unfiltered values
  // of `shared`.
  const manifest = {
    schema: 'cp_bundle',
    type: 'cp_tab_share',
    tabId,
    exportedAt: Date.now(),
    assetMode: includeAssets ? 'bundle-assets' : 'references-only',
    protectionPolicy: { protectedPayloadsMayBeBundled: true },
    ...shared,
    ...onlyForCards({ config, ...shared, resourceConfigs }, new Set(toShare.map(({ id }) => id))),
    resources: resources.map(CPResourceProtocol.exportManifest),
    expressionModel: contents.expressionModel,
    extra: {},
  }
  return { manifest, include_assets: includeAssets, assets: contents.assets }
}

/** Adds the members of chosen folders. If some members are chosen themselves, only those are added. */
function withChosenMembers(tab: CPTabBase, chosen: readonly TabResource[]): readonly TabResource[] {
  const ids = new Set(chosen.map(({ id }) => id))
  return withFolderMembers(chosen, folder => {
    const members = tab.getWorkflowFolderResources(folder.id)
    // For a folder with members A, B and C, ticking just the folder shares all three. Ticking the
    // folder and A shares only A with it.
    return members.some(({ id }) => ids.has(id)) ? members.filter(({ id }) => ids.has(id)) : members
  })
}

export interface SharedFolder extends Folder {
  readonly members: readonly string[]
}

/** Returns all folders with their members. `folderKey` is the model's id if folders belong to a model. */
export function sharedFolders({ folderStore: store, folderKey: key }: TabFolders): {
  readonly folders: readonly SharedFolder[]
  readonly folderKey?: string
} {
  if (!store) return { folders: [] }
  const folders = store.getFolders(key).map(folder => ({ ...folder, members: store.getMembers(key, folder.id) }))
  // Spreading `false` adds nothing, so `folderKey` exists only for folders of a model. The import
  // reads it to file the folders under the same model.
  return { folders, ...(store.options.modelScoped && { folderKey: key }) }
}
