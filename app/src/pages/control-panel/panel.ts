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
  /** Whether the hotkey's expression is on. The expressions tab keeps this up to date. */
  active: boolean
  /** Whether the expression stays on until the hotkey is pressed again. Missing if the backend doesn't know. */
  readonly staysOn?: boolean
  /** Keys of the hotkey in VTube Studio, including changes that the next reload applies. */
  triggers: KeyTriggers
}

export interface PanelSettings {
  /** Seconds between two requests for the state of expressions. */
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
  /** Path of the bundle. Missing: ask the user. */
  readonly bundlePath?: string
  /** If the bundle belongs to another tab, only shows a message, without offering to import it there. */
  readonly skipMismatchRedirect?: boolean
}

export interface InteractionLock {
  readonly reason?: string
  readonly message?: string
  readonly detail?: string
  /** Shows no warning for blocked clicks. */
  readonly silent?: boolean
  /** Milliseconds until the lock expires. Missing for never. */
  readonly durationMs?: number
}

/** The control panel, as its tabs and other features use it. */
export interface Panel {
  /** Model and hotkeys, as last read from VTube Studio. */
  readonly modelInfo: LiveModel | null
  readonly hotkeys: readonly HotkeyRecord[]
  readonly settings: PanelSettings
  /** Null until VTube Studio was asked, empty while it shows no model. Changes before `modelInfo` does. */
  readonly _currentModelId: string | null
  /** To open the panel on a certain tab, set this before calling `enterControlPanel`. */
  currentTab: TabId
  readonly _initialized: boolean

  init(options?: { readonly skipRefresh?: boolean }): Promise<void>
  isActive(): boolean
  /** Whether VTube Studio was closed or doesn't answer, and the panel waits for it. */
  readonly isVtsLost: boolean
  getTab<Id extends TabId>(id: Id): PanelTabs[Id] | undefined
  _switchTab(id: TabId): void
  /** Draws the top bar and navigation again. */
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

  /** Blocks clicks on cards. Returns the token for `clearInteractionLock`. */
  lockInteractions(lock?: InteractionLock): string
  clearInteractionLock(token?: string): void
  isInteractionLocked(): boolean

  /** Exports all of the panel's contents and settings into one file. */
  exportControlPanelShare(): Promise<void>
  importControlPanelShare(options?: BundleImport): Promise<void>

  /** Stores `settings` after the caller has changed a member. */
  saveSettings(): void
  setCardSizeSettings(change: Partial<CardSize>): CardSize
  setCardActionsMode(mode: PanelSettings['cardActionsMode']): PanelSettings['cardActionsMode']
  _getCardSizePresets(): CardSizePresets
}

/**
 * Types of the tabs. Each tab declares its own class here (`declare module`), so that `getTab` returns the exact type.
 */
export interface PanelTabs extends Record<TabId, CPTabBase> {}
