import { isRecord, type UnknownRecord } from '../../../../shared/records.ts'
import type { ImportedBundle } from '../../../bridge/control-panel.ts'
import { i18n, type TextParameters } from '../../services/i18n.ts'
import type { CPFolderStore } from './folder-store.ts'
import type { BundleImport, Panel, TabId } from './panel.ts'
import type { ModelConfigReloadStatus } from './reload-status.ts'
import type { TabResource, WorkflowExecutionStrategy } from './resource.ts'
import { assetContextOf, assetOf, type BundleAsset } from './share/bundle-assets.ts'
import { withFolderMembers } from './share/folder-members.ts'
import { type ImportedNames, noNames } from './share/imported-names.ts'
import { withoutFiles } from './share/open-bundle.ts'
import { type ResourceConfig, resourceConfigOf } from './share/resource-configs.ts'
import { askForResources, type ChosenResources, exportTab } from './share/tab-export.ts'
import { applyTabBundle, importTab } from './share/tab-import.ts'

export interface ClickMeta {
  readonly doubleClick?: boolean
}

export interface TabFolders {
  /** Null for a tab without folders. */
  readonly folderStore: CPFolderStore | null
  readonly folderKey: string
}

export interface TabShareExport extends TabFolders {
  /** Asks the user which cards to export. */
  readonly advanced?: boolean
}

export interface TabShareImport extends TabFolders, BundleImport {
  /** Called after the import, with the imported assets. */
  readonly afterImport: (manifest: UnknownRecord, bundle: ImportedBundle) => unknown
}

/**
 * Base class of all tabs, with what the panel and other features may call. Tabs are never destroyed. `onActivate` and
 * `onDeactivate` may be called twice in a row.
 */
export abstract class CPTabBase {
  readonly cp: Panel
  /** Container of the tab while another tab shows it. */
  embeddedIn: HTMLElement | null = null

  constructor(cp: Panel) {
    this.cp = cp
  }

  t(key: string, fallback = '', params?: TextParameters): string {
    return params ? i18n.t(key, params) : i18n.t(key, fallback || key)
  }

  /**
   * Returns the element that contains the tab. Look up elements of a tab inside it, since another tab may show the tab,
   * too.
   */
  getContainer(): HTMLElement | null {
    return this.embeddedIn?.isConnected ? this.embeddedIn : document.getElementById('cp-content')
  }

  abstract render(container: HTMLElement): void

  onActivate(): void {}
  onDeactivate(): void {}
  destroy(): void {}
  /** Called after the model and its hotkeys were read again. */
  onDataRefreshed(): void {}
  /** Called when VTube Studio stops answering. Show nothing as live until `onDataRefreshed` is called. */
  onVtsLost(): void {}
  /** Called when VTube Studio shows another model. `modelInfo` may still be the previous one. */
  onModelChanged(): void {}
  onModelConfigReloadStatusChanged(_status: ModelConfigReloadStatus | null): void {}
  /** Returns changes that the next reload of the model applies. */
  getModelConfigReloadPayload(): UnknownRecord | null {
    return null
  }

  /** Reads the tab's cards again, without a loading state. After a failure the last known cards stay. */
  readList(): Promise<unknown> {
    return Promise.resolve()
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

  /** Returns the settings of a card or folder for bundles and packages. Null if it has none. */
  exportConfig(_resource: TabResource): ResourceConfig | null {
    return null
  }
  /**
   * Adds settings from bundles and packages, without replacing the user's own. Ignores those of other tabs. Returns the
   * new ids of entries that got another id.
   */
  async importConfigs(_configs: readonly UnknownRecord[]): Promise<ImportedNames> {
    return noNames
  }

  /** Options for import: the folder store, and what to do afterwards. */
  _shareOptions(): TabShareImport {
    return { folderStore: null, folderKey: '__global__', afterImport: () => this.cp._renderActiveTab() }
  }
  exportTabShare(tabId: TabId, options: TabShareExport): Promise<void> {
    return exportTab(this, tabId, options)
  }
  importTabShare(tabId: TabId, options: TabShareImport): Promise<void> {
    return importTab(this, tabId, options)
  }
  /**
   * Imports a bundle that was read already. Returns the new ids of folders whose ids have changed, or null if the bundle
   * belongs to another tab.
   */
  _applyImportedTabShare(
    tabId: TabId,
    manifest: UnknownRecord,
    options: TabShareImport,
    bundle: ImportedBundle = withoutFiles(manifest),
  ): Promise<ImportedNames | null> {
    return applyTabBundle(this, tabId, manifest, options, bundle)
  }
  /** Adds the resources of a bundle or package to the tab. Returns the new ids of those whose ids have changed. */
  async _applyImportedResourceConfigs(tabId: string, configs: readonly unknown[] = []): Promise<ImportedNames> {
    return (await this.cp.getTab(tabId as TabId)?.importConfigs(configs.filter(isRecord))) ?? noNames
  }
  _showShareSelectionDialog(_tabId: string, resources: readonly TabResource[]): Promise<ChosenResources | null> {
    return askForResources(this.cp, resources)
  }
  _expandShareResources(resources: readonly TabResource[]): readonly TabResource[] {
    return withFolderMembers(resources, ({ id }) => this.getWorkflowFolderResources(id))
  }
  _assetFromShareResource(tabId: string, resource: TabResource): BundleAsset | null {
    return assetOf(tabId, resource, assetContextOf(this.cp))
  }
  _resourceConfigFromShareResource(tabId: string, resource: TabResource): ResourceConfig | null {
    return resourceConfigOf(this.cp, tabId, resource)
  }

  /** True if the tab has handled the event. */
  handleClick?(event: MouseEvent, meta?: ClickMeta): boolean
  handleDoubleClick?(event: MouseEvent): boolean
  handleDragStart?(event: DragEvent): boolean
}
