import type { UnknownRecord } from '../../../../shared/records.ts'
import type { AnyAnswer } from '../../../../shared/results.ts'
import type { KeyTriggers } from '../../../bridge/control-panel.ts'
import type { ModelConfigApplyOptions, ModelConfigApplyResult, ModelConfigReloadStatus } from './reload-status.ts'
import type { CPTabBase } from './tab-base.ts'
import type { TabId } from './tab-definitions.ts'

export type { TabId }

/** The model that VTube Studio shows. */
export interface LiveModel extends UnknownRecord {
  readonly modelID: string
  readonly modelName: string
  readonly modelLoaded: boolean
}

export interface HotkeyRecord extends UnknownRecord {
  readonly hotkeyID: string
  readonly name: string
  readonly type: string
  readonly file: string
  /** Whether its expression shows. The expressions tab keeps it up to date. */
  active: boolean
  /** The keys that VTube Studio listens for, or those that it will get with the next reload. */
  triggers: KeyTriggers
}

export interface PanelSettings {
  /** Seconds between two looks at the expressions' state. */
  pollInterval: number
  cardSize: CardSize
  cardActionsMode: 'always' | 'hover'
  skipBuiltinAssetsOnExport: boolean
}

export interface CardSize {
  readonly preset: 'small' | 'medium' | 'large' | 'custom'
  readonly width: number
  readonly height: number
}

export type CardSizePresets = Readonly<
  Record<Exclude<CardSize['preset'], 'custom'>, { readonly width: number; readonly height: number }>
>

export interface ContextRefreshOptions {
  readonly showLoading?: boolean
  readonly rerenderShell?: boolean
  readonly rerenderActiveTab?: boolean
  readonly notifyTabs?: boolean
  readonly refreshConfigStatus?: boolean
  readonly reason?: string
}

export interface ModelWaitOptions {
  readonly timeoutMs?: number
  readonly notifyTabs?: boolean
  readonly refreshConfigStatus?: boolean
  readonly reason?: string
}

export interface BundleImport {
  /** Opened in place of one that the user chooses. */
  readonly bundlePath?: string
  /** Only tells that a bundle belongs elsewhere, without offering to bring it there. */
  readonly skipMismatchRedirect?: boolean
}

export interface InteractionLock {
  readonly reason?: string
  readonly message?: string
  readonly detail?: string
  /** Blocks without a word. */
  readonly silent?: boolean
  /** Milliseconds until the lock lapses by itself; none means never. */
  readonly durationMs?: number
}

/** What the control panel offers to its tabs and to the features that drive it from outside. */
export interface Panel {
  /** The present model of VTube Studio and its hotkeys, as last read. */
  readonly modelInfo: LiveModel | null
  readonly hotkeys: readonly HotkeyRecord[]
  readonly settings: PanelSettings
  /** Null before the first look, empty while VTube Studio shows no model. `modelInfo` may be behind it. */
  readonly _currentModelId: string | null
  /** To open the panel on a certain tab, set this before entering it. */
  currentTab: TabId
  readonly _initialized: boolean

  init(options?: { readonly skipRefresh?: boolean }): Promise<void>
  isActive(): boolean
  getTab<Id extends TabId>(id: Id): PanelTabs[Id] | undefined
  _switchTab(id: TabId): void
  /** Draws the frame anew: top bar and navigation. */
  _renderTabs(): void
  _renderActiveTab(): void
  enterControlPanel(): Promise<void>
  exitControlPanel(): Promise<void>

  refresh(reason?: string): Promise<AnyAnswer>
  refreshModelContext(options?: ContextRefreshOptions): Promise<AnyAnswer>
  waitForModelContext(expectedModelId?: string, options?: ModelWaitOptions): Promise<AnyAnswer>

  getModelConfigReloadState(): ModelConfigReloadStatus
  refreshModelConfigReloadState(options?: {
    readonly notifyTabs?: boolean
    readonly payload?: UnknownRecord
  }): Promise<ModelConfigReloadStatus>
  applyUnifiedModelConfigReload(options?: ModelConfigApplyOptions): Promise<ModelConfigApplyResult>
  _buildModelConfigReloadPayload(): UnknownRecord
  _emitModelConfigReloadStatus(status: ModelConfigReloadStatus | null): void

  /** Gives the token that ends the lock. */
  lockInteractions(lock?: InteractionLock): string
  clearInteractionLock(token?: string): void
  isInteractionLocked(): boolean

  /** Everything that the user has set up, in one file. */
  exportControlPanelShare(): Promise<void>
  importControlPanelShare(options?: BundleImport): Promise<void>

  /** Stores what was changed in `settings` itself. */
  saveSettings(): void
  setCardSizeSettings(change: Partial<CardSize>): CardSize
  setCardActionsMode(mode: PanelSettings['cardActionsMode']): PanelSettings['cardActionsMode']
  _getCardSizePresets(): CardSizePresets
}

/** Each tab adds its own class here (`declare module`), so that others reach it with its real type. */
export interface PanelTabs extends Record<TabId, CPTabBase> {}
