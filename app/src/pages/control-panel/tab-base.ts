import type { UnknownRecord } from '../../../../shared/records.ts'
import type { ImportedShare } from '../../../bridge/control-panel.ts'
import { i18n, type TextParameters } from '../../services/i18n.ts'
import type { CPFolderStore } from './folder-store.ts'
import type { Panel, TabId } from './panel.ts'
import type { ModelConfigReloadStatus } from './reload-status.ts'
import type { TabResource, WorkflowExecutionStrategy } from './resource.ts'

export interface ClickMeta {
  readonly doubleClick?: boolean
}

interface TabFolders {
  readonly folderStore: CPFolderStore
  readonly folderKey: string
}

export interface TabShareExport extends TabFolders {
  /** Lets the user choose what goes into the file. */
  readonly advanced?: boolean
}

export interface TabShareImport extends TabFolders {
  /** Called once everything is in its place, with the assets that came along. */
  readonly afterImport?: (manifest: UnknownRecord, share: ImportedShare) => unknown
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

  /** Writes the tab's cards into a file for others, or takes such a file in. Absent while the program has none. */
  exportTabShare?(tabId: TabId, options: TabShareExport): Promise<void>
  importTabShare?(tabId: TabId, options: TabShareImport): Promise<void>

  /** True when the tab has dealt with the event. */
  handleClick?(event: MouseEvent, meta?: ClickMeta): boolean
  handleDoubleClick?(event: MouseEvent): boolean
  handleDragStart?(event: DragEvent): boolean
}
