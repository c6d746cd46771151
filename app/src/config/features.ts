/*
 * Holds the table of features for both editions and answers questions about the one that was
 * built. `EDITION` is fixed when the module loads, and the methods of `features` look up its row
 * in `featureConfig`. Page elements can name a flag in `data-feature`, and `initFeatureVisibility`
 * shows or hides them accordingly.
 */
import { addresses } from './addresses.ts'

export type Edition = 'cn' | 'global'
export type Language = 'zh-CN' | 'en-US' | 'ja-JP'

export interface EditionFeatures {
  readonly showShop: boolean
  readonly showGlobalShop: boolean
  readonly showDouyinAuth: boolean
  readonly showNotifications: boolean
  readonly showAccountEntry: boolean
  readonly showControlPanelNav: boolean
  /** Whether the edition connects to the maker's web services. */
  readonly useBackend: boolean
  readonly updateApiUrl: string
  readonly updateDownloadBaseUrl: string
  /**
   * In both editions this is also one of `supportedLanguages`; keep it so when changing either.
   */
  readonly defaultLanguage: Language
  readonly supportedLanguages: readonly Language[]
  readonly showLanguageSwitcher: boolean
  readonly showProductName: boolean
  readonly showAuthor: boolean
  readonly showPaidLabel: boolean
  readonly defaultUseSteamLaunch: boolean
}

/** Names of the features that are either on or off. */
export type FeatureFlag = {
  /**
   * Maps each key to its own name if its value is a boolean, else to `never`, which vanishes from
   * the union. `showShop` stays, while `updateApiUrl` drops out. A new boolean feature joins by
   * itself.
   */
  [Key in keyof EditionFeatures]: EditionFeatures[Key] extends boolean ? Key : never
}[keyof EditionFeatures]

/**
 * May not exist at all at run time. That is why it is tested with `typeof`, which doesn't throw
 * for an undeclared name.
 */
declare const BUILD_EDITION: Edition | undefined

/** Edition for which the program was built. */
export const EDITION: Edition = typeof BUILD_EDITION === 'undefined' ? 'global' : BUILD_EDITION

/**
 * The `Record` type demands a row for each edition, and each row has to state every feature, so a
 * forgotten one fails the type check.
 */
export const featureConfig: Readonly<Record<Edition, EditionFeatures>> = {
  cn: {
    showShop: true,
    showGlobalShop: false,
    showDouyinAuth: true,
    showNotifications: true,
    showAccountEntry: true,
    showControlPanelNav: false,
    useBackend: true,
    updateApiUrl: `${addresses.cnReleaseApi}/releases/latest`,
    updateDownloadBaseUrl: `${addresses.cnReleasePages}/releases/download`,
    defaultLanguage: 'zh-CN',
    supportedLanguages: ['zh-CN'],
    showLanguageSwitcher: false,
    showProductName: true,
    showAuthor: true,
    showPaidLabel: true,
    defaultUseSteamLaunch: false,
  },
  global: {
    showShop: false,
    showGlobalShop: true,
    showDouyinAuth: false,
    showNotifications: false,
    showAccountEntry: false,
    showControlPanelNav: false,
    useBackend: false,
    updateApiUrl: `${addresses.globalReleaseApi}/releases/latest`,
    updateDownloadBaseUrl: `${addresses.globalReleasePages}/releases/download`,
    defaultLanguage: 'en-US',
    supportedLanguages: ['en-US', 'ja-JP', 'zh-CN'],
    showLanguageSwitcher: true,
    showProductName: false,
    showAuthor: false,
    showPaidLabel: false,
    defaultUseSteamLaunch: true,
  },
}

export interface Features {
  getEdition(): Edition
  isCN(): boolean
  isGlobal(): boolean
  /**
   * Hands out the row of the table itself, not a copy.
   */
  getFeatures(): EditionFeatures
  isEnabled(flag: FeatureFlag): boolean
  getConfig<Key extends keyof EditionFeatures>(key: Key): EditionFeatures[Key]
  /** Hides every element whose `data-feature` names a feature that this edition lacks. */
  initFeatureVisibility(): void
}

export const features: Features = {
  getEdition: () => EDITION,
  isCN: () => EDITION === 'cn',
  isGlobal: () => EDITION === 'global',
  getFeatures: () => featureConfig[EDITION],
  isEnabled: flag => featureConfig[EDITION][flag],
  getConfig: key => featureConfig[EDITION][key],
  // Covers only the elements present at the time of the call. Those added later need another call,
  // which is harmless to repeat because `hidden` is set both ways.
  initFeatureVisibility() {
    for (const element of document.querySelectorAll<HTMLElement>('[data-feature]')) {
      // The cast checks nothing: a misspelt name finds no feature, gives undefined and so hides
      // the element.
      element.hidden = !features.isEnabled(element.dataset.feature as FeatureFlag)
    }
  },
}

// Module exports aren't global by themselves. This also makes both reachable as global names, so
// renaming them affects code that uses them without an import.
Object.assign(globalThis, { features, featureConfig })
