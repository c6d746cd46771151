/** Every page that the sidebar can lead to. Each gets a container, named `page-` and its id. */
const pages = [
  { id: 'models', label: 'Models', i18n: 'nav.models', icon: '📦', object: 'modelsPage' },
  { id: 'live-presets', label: 'Live Presets', i18n: 'nav.livePresets', icon: '🎬', object: 'livePresetsPage' },
  { id: 'store', label: 'Shop', i18n: 'nav.shop', icon: '🛒', object: 'shopPage' },
  { id: 'free-models', label: 'Free Events', i18n: 'nav.freeModels', icon: '🎁', object: 'freeModelsPage' },
  { id: 'tutorial', label: 'Tutorial', i18n: 'nav.tutorial', icon: '📖', object: 'tutorialPage' },
  { id: 'douyin', label: '申请授权书', icon: '🎥', object: 'douyinPage' },
  { id: 'artwork', label: '周边插图', icon: '🎨', object: 'artworkPage' },
  { id: 'settings', label: 'Settings', i18n: 'nav.settings', icon: '⚙️' },
  { id: 'global-shop', label: 'Shop', i18n: 'nav.globalShop', icon: '🛍️', object: 'globalShopPage' },
] as const

export type PageId = (typeof pages)[number]['id']

export interface PageDefinition {
  readonly id: PageId
  /** Shown where the page has no text key. */
  readonly label: string
  /** Text key of the page's name. */
  readonly i18n?: string
  readonly icon: string
  /** Name of the page object on the global object. */
  readonly object?: string
}

export const navDefinitions: readonly PageDefinition[] = pages
