/*
 * Gives tabs and other features one object through which to use the panel, while the work is done
 * by the objects in `PanelParts`. Most members pass straight on to one of those parts and keep no
 * copy of its state. `init` has to run before the tabs can be used: it creates them with this page
 * as their panel, then binds the shell. Entering the panel does that first, and features that need
 * tabs while it is closed call `init` themselves.
 */
import type { UnknownRecord } from '../../../../shared/records.ts'
import type { AnyAnswer } from '../../../../shared/results.ts'
import { getCardSizePresets } from './frame/view-settings.ts'
import type {
  BundleImport,
  CardSize,
  CardSizePresets,
  ContextRefreshOptions,
  HotkeyRecord,
  InteractionLock,
  LiveModel,
  ModelWaitOptions,
  Panel,
  PanelSettings,
  PanelTabs,
  TabId,
} from './panel.ts'
import { PanelParts } from './panel-parts.ts'
import type { ModelConfigApplyOptions, ModelConfigApplyResult, ModelConfigReloadStatus } from './reload-status.ts'
import { exportPanel } from './share/panel/export-panel.ts'
import { importPanel } from './share/panel/import-panel.ts'
import type { CPTabBase } from './tab-base.ts'
import { panelTabs } from './tabs.ts'
import './control-panel.css'

/** The full-screen panel that controls VTube Studio, as its tabs and other features use it. */
export class ControlPanelPage implements Panel {
  /**
   * Owned by this page and private, so others reach the parts only through the members below.
   */
  readonly #parts = new PanelParts()
  /**
   * Guards the creation of the tabs, which happens once. It says nothing about whether the panel
   * is open.
   */
  _initialized = false

  /**
   * Read from the state at each access, so a value kept by a caller can be outdated after a
   * refresh. Null has to be expected.
   */
  get modelInfo(): LiveModel | null {
    return this.#parts.state.modelInfo
  }

  get hotkeys(): readonly HotkeyRecord[] {
    return this.#parts.state.hotkeys
  }

  get _currentModelId(): string | null {
    return this.#parts.state.currentModelId
  }

  get currentTab(): TabId {
    return this.#parts.state.currentTab
  }

  /** Sets the tab to open with. If the panel is open already, switches to it. */
  set currentTab(id: TabId) {
    // While the panel is closed there is nothing to switch, so the id is only stored. A caller can
    // thus set the tab first and enter afterwards.
    if (this.isActive()) this._switchTab(id)
    else this.#parts.state.currentTab = id
  }

  /** Creates the tabs. Features that use them while the panel is closed call this, too. */
  async init({ skipRefresh = false }: { readonly skipRefresh?: boolean } = {}): Promise<void> {
    if (!this._initialized) {
      // Set before the loop, so that a call made while the tabs are being built doesn't build them
      // again.
      this._initialized = true
      // The tabs are registered in the order of `panelTabs`. Each gets this page, whose other tabs
      // may not be registered yet, so a constructor can't rely on `getTab`.
      for (const { id, labelKey, icon, Tab } of panelTabs) this.registerTab(id, labelKey, icon[1], new Tab(this))
      this.#parts.shell.bind(this)
    }
    // Outside the guard: each later call refreshes again unless told not to.
    if (!skipRefresh) await this.refresh()
  }

  async enterControlPanel(): Promise<void> {
    // Creates the tabs if no feature has done so yet. The refresh is skipped here, and the rest of
    // the opening is left to `entry`.
    await this.init({ skipRefresh: true })
    await this.#parts.entry.enter()
  }

  /**
   * Asynchronous although `exit` isn't awaited, so an error thrown there reaches the caller as a
   * rejected promise.
   */
  async exitControlPanel(): Promise<void> {
    this.#parts.entry.exit()
  }

  isActive(): boolean {
    return this.#parts.state.isActive
  }

  /**
   * Derived from the recovery: true for as long as it is running, with no flag of its own to keep
   * in step.
   */
  get isVtsLost(): boolean {
    return this.#parts.recovery.isRunning
  }

  registerTab(id: TabId, labelKey: string, icon: string, tab: CPTabBase): void {
    this.#parts.registry.registerTab(id, labelKey, icon, tab)
  }

  /**
   * The type of the result follows from the id. Before `init` this page has registered no tabs, so
   * callers must allow for undefined.
   */
  getTab<Id extends TabId>(id: Id): PanelTabs[Id] | undefined {
    return this.#parts.registry.getTab(id)
  }

  _switchTab(id: TabId): void {
    this.#parts.shell.switchTab(id)
  }

  _renderTabs(): void {
    this.#parts.screen.drawFrame()
  }

  _renderActiveTab(): void {
    this.#parts.screen.drawTab()
  }

  refresh(reason?: string): Promise<AnyAnswer> {
    return this.#parts.context.refresh(reason)
  }

  refreshModelContext(options?: ContextRefreshOptions): Promise<AnyAnswer> {
    return this.#parts.context.refreshModelContext(options)
  }

  waitForModelContext(expectedModelId?: string, options?: ModelWaitOptions): Promise<AnyAnswer> {
    return this.#parts.context.waitForModelContext(expectedModelId, options)
  }

  getModelConfigReloadState(): ModelConfigReloadStatus {
    return this.#parts.reload.status
  }

  refreshModelConfigReloadState(options?: {
    readonly notifyTabs?: boolean
    readonly payload?: UnknownRecord
  }): Promise<ModelConfigReloadStatus> {
    return this.#parts.reload.refresh(options)
  }

  applyUnifiedModelConfigReload(options?: ModelConfigApplyOptions): Promise<ModelConfigApplyResult> {
    return this.#parts.reload.apply(options)
  }

  _buildModelConfigReloadPayload(): UnknownRecord {
    return this.#parts.reload.buildPayload()
  }

  _emitModelConfigReloadStatus(status: ModelConfigReloadStatus | null): void {
    this.#parts.reload.emit(status)
  }

  /**
   * Returns a token for the lock. Keep it and pass it to `clearInteractionLock` to say which lock
   * is meant.
   */
  lockInteractions(lock?: InteractionLock): string {
    return this.#parts.lock.lockInteractions(lock)
  }

  clearInteractionLock(token?: string): void {
    this.#parts.lock.clearInteractionLock(token)
  }

  isInteractionLocked(): boolean {
    return this.#parts.lock.isInteractionLocked()
  }

  /**
   * Hands over the page itself, so the export works through the same members as the tabs do. The
   * import below does likewise.
   */
  exportControlPanelShare(): Promise<void> {
    return exportPanel(this)
  }

  importControlPanelShare(options?: BundleImport): Promise<void> {
    return importPanel(this, options)
  }

  get settings(): PanelSettings {
    return this.#parts.view.settings
  }

  saveSettings(): void {
    this.#parts.view.saveSettings()
  }

  setCardSizeSettings(change: Partial<CardSize>): CardSize {
    return this.#parts.view.setCardSizeSettings(change)
  }

  setCardActionsMode(mode: PanelSettings['cardActionsMode']): PanelSettings['cardActionsMode'] {
    return this.#parts.view.setCardActionsMode(mode)
  }

  _getCardSizePresets(): CardSizePresets {
    return getCardSizePresets()
  }
}

/**
 * The instance shared by all importers. Loading the module creates the parts but no tabs, which
 * wait for `init`.
 */
export const controlPanelPage = new ControlPanelPage()
