import { clamp } from '../../../shared/numbers.ts'
import { isRecord, type UnknownRecord } from '../../../shared/records.ts'
import { settingsKey } from '../../../shared/stored-keys.ts'
import { storedValue } from '../../../shared/stored-text.ts'
import { driveLetter, normalizeVirtualDrive } from '../../../shared/virtual-drive.ts'
import { features } from '../config/features.ts'
import { readStoredRecord } from './settings-file.ts'
import { StoredRecord } from './stored-record.ts'

/** The user's settings. Members that this version does not know stay in the record. */
export interface LauncherSettings extends UnknownRecord {
  vtsPath: string | null
  /** Language that the user has chosen. Null for the edition's default. */
  language: string | null
  /** Names of the models that were used last, newest first. */
  lastUsedModels: string[]
  hideTutorial: boolean
  hideGlobalShop: boolean
  /** True when VTube Studio is started by Steam. Undefined for the edition's default. */
  useSteamLaunch?: boolean
  stopModelOnLauncherExit: boolean
  /** Earlier name of `stopModelOnLauncherExit`, always equal to it. */
  closeVtsOnExit: boolean
  plainTextureFiles: boolean
  virtualDrive: string
  autoEnterControlPanelAfterLaunch: boolean
  runtimeAutostartEnabled: boolean
  runtimeAutostartEdition: string | null
  runtimeAutostartUpdateApiUrl: string
  runtimeAutostartReminderDismissed: boolean
  expressionGuideDismissedModels: Record<string, boolean>
  userInfo: UserInfo
  characters: Record<string, UnknownRecord>
  purchasedProducts?: Record<string, PurchaseRecord>
  /** Seconds to wait for VTube Studio. Only the settings page uses it; the launch has its own times. */
  vtsLoadWaitTime: number
  modelLoadRetries: number
  modelLoadRetryInterval: number
}

/** The streamer's details from the last application for a letter. */
export interface UserInfo extends UnknownRecord {
  streamer_name?: string
  streamer_id?: string
  party_name?: string
  mail?: string
  platform?: string
}

export interface PurchaseRecord extends UnknownRecord {
  /** Date and time of the purchase in ISO 8601. */
  purchasedAt: string
}

const RECENT_MODELS = 5

function defaults(virtualDrive = driveInUse()): LauncherSettings {
  return {
    vtsPath: null,
    language: null,
    lastUsedModels: [],
    hideTutorial: false,
    hideGlobalShop: false,
    stopModelOnLauncherExit: false,
    closeVtsOnExit: false,
    plainTextureFiles: true,
    virtualDrive,
    autoEnterControlPanelAfterLaunch: true,
    runtimeAutostartEnabled: false,
    runtimeAutostartEdition: null,
    runtimeAutostartUpdateApiUrl: '',
    runtimeAutostartReminderDismissed: false,
    expressionGuideDismissedModels: {},
    userInfo: {},
    characters: {},
    vtsLoadWaitTime: 8,
    modelLoadRetries: 3,
    modelLoadRetryInterval: 6,
  }
}

/**
 * Returns the drive letter that the main process uses. It also knows a letter that an earlier launcher left only in the
 * registry.
 */
function driveInUse(): string {
  return normalizeVirtualDrive(globalThis.launcher?.readVirtualDriveSync())
}

/** Completes settings that an earlier version has stored. */
function completeSettings({ keepVtsModelLoadedOnExit: _, ...stored }: UnknownRecord): LauncherSettings {
  const stopModelOnLauncherExit = withDefaultType(stored.stopModelOnLauncherExit, false) === true
  const virtualDrive = driveLetter(String(stored.virtualDrive ?? '')) ?? driveInUse()
  const current = { virtualDrive, stopModelOnLauncherExit, closeVtsOnExit: stopModelOnLauncherExit }
  const defaultValue = defaults(virtualDrive)
  const members = Object.entries(stored).map(([name, value]) => [name, withDefaultType(value, defaultValue[name])])
  return { ...defaultValue, ...Object.fromEntries(members), ...current }
}

/**
 * Converts switches and numbers that were stored as text, as happens when the file is edited by hand: "false" would
 * count as on.
 */
function withDefaultType(value: unknown, defaultValue: unknown): unknown {
  if (typeof value !== 'string' || !['boolean', 'number'].includes(typeof defaultValue)) return value
  const converted = storedValue(value)
  return typeof converted === typeof defaultValue ? converted : defaultValue
}

function openSettings(): StoredRecord<LauncherSettings> {
  const stored = new StoredRecord({
    key: settingsKey,
    blank: () => defaults(),
    complete: completeSettings,
    messages: {
      loadFailed: '加载配置失败:',
      saveFailed: '保存配置失败:',
    },
  })
  if (stored.hadCopy) void stored.save()
  return stored
}

/**
 * The page's only access to the user's settings. Each setter has sent its change to the main process when it returns.
 */
export class ConfigService {
  #stored = openSettings()

  get config(): LauncherSettings {
    return this.#stored.content
  }

  load(): void {
    this.#stored = openSettings()
  }

  /** Saves all settings. True when they are on disk. */
  save(): Promise<boolean> {
    return this.#stored.save()
  }

  /** Reads the settings from the settings file. Null when there are none or the file can't be read. */
  readSharedConfig(): UnknownRecord | null {
    try {
      const shared = readStoredRecord(settingsKey)
      return isRecord(shared) ? shared : null
    } catch (error) {
      console.warn('读取共享配置失败:', error)
      return null
    }
  }

  /** The same as `save`: the settings file and the page's copy are only written together. */
  writeSharedConfig(): Promise<boolean> {
    return this.save()
  }

  getVtsPath(): string | null {
    return this.config.vtsPath
  }

  /** An empty text clears the folder. Dispatches `vtsFolderChanged` on the window. */
  setVtsPath(path: string | null): void {
    this.#change({ vtsPath: path })
    globalThis.dispatchEvent?.(new Event('vtsFolderChanged'))
  }

  getLanguage(): string | null {
    return this.config.language
  }

  setLanguage(language: string | null): void {
    this.#change({ language })
  }

  getRecentModels(): readonly string[] {
    return Array.isArray(this.config.lastUsedModels) ? this.config.lastUsedModels : []
  }

  addRecentModel(modelName: string): void {
    const others = this.getRecentModels().filter(name => name !== modelName)
    this.#change({ lastUsedModels: [modelName, ...others].slice(0, RECENT_MODELS) })
  }

  shouldHideTutorial(): boolean {
    return this.config.hideTutorial
  }

  setHideTutorial(hide: boolean): void {
    this.#change({ hideTutorial: hide })
  }

  shouldHideGlobalShop(): boolean {
    return this.config.hideGlobalShop
  }

  setHideGlobalShop(hide: boolean): void {
    this.#change({ hideGlobalShop: hide })
  }

  shouldStopModelOnLauncherExit(): boolean {
    return this.config.stopModelOnLauncherExit === true
  }

  setStopModelOnLauncherExit(stop: boolean): void {
    this.#change({ stopModelOnLauncherExit: stop === true, closeVtsOnExit: stop === true })
  }

  /** Earlier name of `shouldStopModelOnLauncherExit`. */
  shouldCloseVtsOnExit(): boolean {
    return this.shouldStopModelOnLauncherExit()
  }

  setCloseVtsOnExit(close: boolean): void {
    this.setStopModelOnLauncherExit(close)
  }

  shouldUsePlainTextureFiles(): boolean {
    return this.config.plainTextureFiles !== false
  }

  setPlainTextureFiles(enabled: boolean): void {
    this.#change({ plainTextureFiles: enabled !== false })
  }

  /** Returns the drive's letter as a capital without a colon. */
  getVirtualDrive(): string {
    return this.config.virtualDrive
  }

  /** Sets the drive letter. False when the text names no drive; the setting then stays as it is. */
  setVirtualDrive(letter: string): boolean {
    const drive = driveLetter(String(letter ?? ''))
    if (drive) this.#change({ virtualDrive: drive })
    return drive !== null
  }

  shouldAutoEnterControlPanelAfterLaunch(): boolean {
    return this.config.autoEnterControlPanelAfterLaunch !== false
  }

  setAutoEnterControlPanelAfterLaunch(enabled: boolean): void {
    this.#change({ autoEnterControlPanelAfterLaunch: enabled !== false })
  }

  isRuntimeAutostartEnabled(): boolean {
    return this.config.runtimeAutostartEnabled === true
  }

  setRuntimeAutostartEnabled(enabled: boolean, options: { edition?: string; updateApiUrl?: string } = {}): void {
    const isOn = enabled === true
    this.#change({
      runtimeAutostartEnabled: isOn,
      runtimeAutostartEdition: isOn ? options.edition || features.getEdition() : null,
      runtimeAutostartUpdateApiUrl: isOn ? options.updateApiUrl || this.config.runtimeAutostartUpdateApiUrl || '' : '',
    })
  }

  isRuntimeAutostartReminderDismissed(): boolean {
    return this.config.runtimeAutostartReminderDismissed === true
  }

  setRuntimeAutostartReminderDismissed(dismissed: boolean): void {
    this.#change({ runtimeAutostartReminderDismissed: dismissed === true })
  }

  isExpressionGuideDismissed(modelKey: string): boolean {
    return Boolean(modelKey) && this.config.expressionGuideDismissedModels?.[modelKey] === true
  }

  setExpressionGuideDismissed(modelKey: string, dismissed: boolean): void {
    if (!modelKey) return
    const models = { ...this.config.expressionGuideDismissedModels, [modelKey]: dismissed === true }
    this.#change({ expressionGuideDismissedModels: models })
  }

  getUseSteamLaunch(): boolean {
    const { useSteamLaunch } = this.config
    return useSteamLaunch === undefined ? features.getConfig('defaultUseSteamLaunch') : useSteamLaunch === true
  }

  setUseSteamLaunch(useSteam: boolean): void {
    this.#change({ useSteamLaunch: Boolean(useSteam) })
  }

  getVtsLoadWaitTime(): number {
    return this.config.vtsLoadWaitTime || 8
  }

  setVtsLoadWaitTime(seconds: number): void {
    this.#change({ vtsLoadWaitTime: clamp(seconds, 1, 30) })
  }

  getModelLoadRetries(): number {
    return this.config.modelLoadRetries || 3
  }

  setModelLoadRetries(retries: number): void {
    this.#change({ modelLoadRetries: clamp(retries, 1, 10) })
  }

  getModelLoadRetryInterval(): number {
    return this.config.modelLoadRetryInterval || 3
  }

  setModelLoadRetryInterval(seconds: number): void {
    this.#change({ modelLoadRetryInterval: clamp(seconds, 1, 10) })
  }

  getUserInfo(): UserInfo {
    return this.config.userInfo ?? {}
  }

  setUserInfo(info: UserInfo): void {
    this.#change({ userInfo: { ...this.config.userInfo, ...info } })
  }

  getCharacters(): Readonly<Record<string, UnknownRecord>> {
    return this.config.characters ?? {}
  }

  getCharacter(characterName: string): UnknownRecord | undefined {
    return this.getCharacters()[characterName]
  }

  addCharacter(characterName: string, orderInfo: UnknownRecord): void {
    this.#change({ characters: { ...this.config.characters, [characterName]: orderInfo } })
  }

  removeCharacter(characterName: string): void {
    const { [characterName]: removed, ...others } = this.getCharacters()
    if (removed) this.#change({ characters: others })
  }

  getPurchasedProducts(): Readonly<Record<string, PurchaseRecord>> {
    return this.config.purchasedProducts ?? {}
  }

  getPurchasedProduct(productId: string | number): PurchaseRecord | undefined {
    return this.getPurchasedProducts()[String(productId)]
  }

  isProductPurchased(productId: string | number): boolean {
    return this.getPurchasedProduct(productId) !== undefined
  }

  savePurchasedProduct(productId: string | number, purchase: UnknownRecord): void {
    const product = { ...purchase, purchasedAt: new Date().toISOString() }
    this.#change({ purchasedProducts: { ...this.config.purchasedProducts, [String(productId)]: product } })
  }

  removePurchasedProduct(productId: string | number): void {
    const { [String(productId)]: removed, ...others } = this.getPurchasedProducts()
    if (removed) this.#change({ purchasedProducts: others })
  }

  #change(members: Partial<LauncherSettings>): void {
    Object.assign(this.config, members)
    void this.save()
  }
}

export const configService = new ConfigService()

Object.assign(globalThis, { ConfigService, configService })
