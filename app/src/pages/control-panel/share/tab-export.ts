import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { Folder } from '../folder-store.ts'
import type { TabId } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { CPResourceProtocol } from '../resource-protocol.ts'
import type { CPTabBase, TabFolders, TabShareExport } from '../tab-base.ts'
import { cpUserData } from '../user-data.ts'
import { shownName } from '../workflow/editor/step-display.ts'
import { BundleContents } from './bundle-contents.ts'
import { whileTransferring } from './busy.ts'
import { lackText, tellOutcome } from './outcome.ts'
import { askWhatToShare } from './selection-dialog.ts'

/** Writes the tab's cards, folders and settings into a file for others. */
export async function exportTab(tab: CPTabBase, tabId: TabId, options: TabShareExport): Promise<void> {
  const offered = tab.listWorkflowResources()
  // VTube Studio may show another model by the time that the user has chosen
  const contents = new BundleContents(tab.cp)
  const choice = options.advanced ? await tab._showShareSelectionDialog(tabId, offered) : everything(offered)
  if (!choice) return
  const answer = await whileTransferring(i18n.t('cp.share.exporting'), () =>
    apiService.cpExportShare({
      title: i18n.t('cp.share.exportTitle'),
      defaultName: `${tabId}-share.zip`,
      ...tabShare(tab, tabId, contents, options, choice),
    }),
  )
  if (answer.cancelled) return showWarning(i18n.t('cp.share.exportCancelled'))
  if (!answer.success) return showWarning(reasonOf(answer) || i18n.t('cp.share.exportFailed'))
  const counts = { things: choice.resources.length, count: answer.assetCount }
  tellOutcome(i18n.t('cp.share.exportSuccess', counts), lackText('cp.share.leftOut', answer.missing))
}

export interface ChosenResources {
  readonly resources: readonly TabResource[]
  readonly includeAssets: boolean
}

function everything(resources: readonly TabResource[]): ChosenResources {
  return { resources, includeAssets: true }
}

/** Null when the user backs out. */
export async function askForResources(
  resources: readonly TabResource[],
  isTicked: (resource: TabResource) => boolean = () => true,
): Promise<ChosenResources | null> {
  const rows = resources.map(resource => ({
    name: shownName(resource.type, resource.name || resource.id),
    note: resource.type,
    isTicked: isTicked(resource),
    resource,
  }))
  const choice = await askWhatToShare({
    title: i18n.t('cp.share.selectExportContent'),
    assetsLabel: i18n.t('cp.share.includeAssets'),
    rows,
    emptyText: i18n.t('cp.share.noResources'),
  })
  if (!choice) return null
  const chosen = rows.filter(choice.isChosen).map(({ resource }) => resource)
  return { resources: chosen, includeAssets: choice.includeAssets }
}

function tabShare(
  tab: CPTabBase,
  tabId: TabId,
  contents: BundleContents,
  folders: TabFolders,
  { resources, includeAssets }: ChosenResources,
) {
  for (const resource of tab._expandShareResources(resources)) contents.take(tabId, resource)
  const manifest = {
    schema: 'cp_bundle',
    type: 'cp_tab_share',
    tabId,
    exportedAt: Date.now(),
    assetMode: includeAssets ? 'bundle-assets' : 'references-only',
    protectionPolicy: { protectedPayloadsMayBeBundled: true },
    config: cpUserData.exportTab(tabId),
    ...sharedFolders(folders, resources),
    resources: resources.map(CPResourceProtocol.exportManifest),
    resourceConfigs: contents.resourceConfigs,
    extra: {},
  }
  return { manifest, include_assets: includeAssets, assets: contents.assets }
}

export interface SharedFolder extends Folder {
  readonly members: readonly string[]
}

/**
 * All folders. Without any chosen resource they keep all their members, otherwise the chosen ones. `folderKey` names the
 * model where each has folders of its own.
 */
export function sharedFolders(
  { folderStore: store, folderKey: key }: TabFolders,
  chosen: readonly TabResource[] = [],
): { readonly folders: readonly SharedFolder[]; readonly folderKey?: string } {
  if (!store) return { folders: [] }
  const ids = new Set(chosen.map(({ id }) => id))
  const folders = store.getFolders(key).map(folder => {
    const members = store.getMembers(key, folder.id)
    return { ...folder, members: ids.size === 0 ? members : members.filter(id => ids.has(id)) }
  })
  return { folders, ...(store.options.modelScoped && { folderKey: key }) }
}
