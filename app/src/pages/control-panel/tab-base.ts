import type { UnknownRecord } from '../../../../shared/records.ts'
import type { ImportedShare } from '../../../bridge/control-panel.ts'
import { i18n, type TextParameters } from '../../services/i18n.ts'
import type { CPFolderStore } from './folder-store.ts'
import type { BundleImport, Panel, TabId } from './panel.ts'
import type { ModelConfigReloadStatus } from './reload-status.ts'
import type { TabResource, WorkflowExecutionStrategy } from './resource.ts'
import { applyResourceConfigs } from './share/apply-configs.ts'
import { assetOf, type BundleAsset, placesIn } from './share/bundle-assets.ts'
import { withFolderMembers } from './share/folder-members.ts'
import type { Names } from './share/names-here.ts'
import { withoutFiles } from './share/open-bundle.ts'
import { type ResourceConfig, resourceConfigOf } from './share/resource-configs.ts'
import { askForResources, type ChosenResources, exportTab } from './share/tab-export.ts'
import { applyTabShare, importTab } from './share/tab-import.ts'

export interface ClickMeta {
  readonly doubleClick?: boolean
}

export interface TabFolders {
  /** Null for a tab without folders. */
  readonly folderStore: CPFolderStore | null
  readonly folderKey: string
}

export interface TabShareExport extends TabFolders {
  /** Lets the user choose what goes into the file. */
  readonly advanced?: boolean
}

export interface TabShareImport extends TabFolders, BundleImport {
  /** Called once everything is in its place, with the assets that came along. */
  readonly afterImport: (manifest: UnknownRecord, share: ImportedShare) => unknown
}

/**
 * What the panel and the other features may ask of any tab. A tab object lives as long as the page; `onActivate` and
 * `onDeactivate` may come twice in a row, so the first restarts its polls and the second can find nothing to stop.
 */
export abstract class CPTabBase {
  readonly cp: Panel
  /** Where the tab is drawn while another tab shows it inside itself. */
  embeddedIn: HTMLElement | null = null

  constructor(cp: Panel) {
    this.cp = cp
  }

  t(key: string, fallback = '', params?: TextParameters): string {
    return params ? i18n.t(key, params) : i18n.t(key, fallback || key)
  }

  /** Every element of a tab is looked up in here, since the tab can stand in more than one place. */
  getContainer(): HTMLElement | null {
    return this.embeddedIn?.isConnected ? this.embeddedIn : document.getElementById('cp-content')
  }

  abstract render(container: HTMLElement): void

  onActivate(): void {}
  onDeactivate(): void {}
  destroy(): void {}
  /** The live model and its hotkeys were read anew. */
  onDataRefreshed(): void {}
  /** VTube Studio does not answer: nothing may say any more that viewers see it. `onDataRefreshed` follows when it is back. */
  onVtsLost(): void {}
  /** VTube Studio shows another model; `modelInfo` may still tell of the one before. */
  onModelChanged(): void {}
  onModelConfigReloadStatusChanged(_status: ModelConfigReloadStatus | null): void {}
  /** Changes that wait for the next reload of the model. */
  getModelConfigReloadPayload(): UnknownRecord | null {
    return null
  }

  listWorkflowResources(): readonly TabResource[] {
    return []
  }
  resolveWorkflowResource(_id: string, _type?: string | null): TabResource | null {
    return null
  }
  getWorkflowFolderResources(_folderId: string): readonly TabResource[] {
    return []
  }
  getWorkflowExecutionStrategy(_resource: TabResource): WorkflowExecutionStrategy | null {
    return null
  }

  // Files with the tab's cards for others

  /** Where they are filed, and what follows when others' come in. */
  _shareOptions(): TabShareImport {
    return { folderStore: null, folderKey: '__global__', afterImport: () => this.cp._renderActiveTab() }
  }
  exportTabShare(tabId: TabId, options: TabShareExport): Promise<void> {
    return exportTab(this, tabId, options)
  }
  importTabShare(tabId: TabId, options: TabShareImport): Promise<void> {
    return importTab(this, tabId, options)
  }
  /** Null when the manifest belongs to another tab, else the ids that its folders have here, where they differ. */
  _applyImportedTabShare(
    tabId: TabId,
    manifest: UnknownRecord,
    options: TabShareImport,
    share: ImportedShare = withoutFiles(manifest),
  ): Promise<Names | null> {
    return applyTabShare(this, tabId, manifest, options, share)
  }
  /** For bundles and packages of every kind. Gives the ids that differ here. */
  _applyImportedResourceConfigs(tabId: string, configs: readonly unknown[] = []): Promise<Names> {
    return applyResourceConfigs(this.cp, tabId, configs)
  }
  _showShareSelectionDialog(_tabId: string, resources: readonly TabResource[]): Promise<ChosenResources | null> {
    return askForResources(this.cp, resources)
  }
  _expandShareResources(resources: readonly TabResource[]): readonly TabResource[] {
    return withFolderMembers(resources, ({ id }) => this.getWorkflowFolderResources(id))
  }
  _assetFromShareResource(tabId: string, resource: TabResource): BundleAsset | null {
    return assetOf(tabId, resource, placesIn(this.cp))
  }
  _resourceConfigFromShareResource(tabId: string, resource: TabResource): ResourceConfig | null {
    return resourceConfigOf(this.cp, tabId, resource)
  }

  /** True when the tab has dealt with the event. */
  handleClick?(event: MouseEvent, meta?: ClickMeta): boolean
  handleDoubleClick?(event: MouseEvent): boolean
  handleDragStart?(event: DragEvent): boolean
}
