import type { NavPlaces } from '../components/sidebar/nav-layout.ts'

/** Every page that the sidebar can lead to. Each gets a container, named `page-` and its id. */
const pages = [
  { id: 'models', label: 'Models', i18n: 'nav.models', icon: '📦', picture: 'users-round' },
  { id: 'live-presets', label: 'Live Presets', i18n: 'nav.livePresets', icon: '🎬', picture: 'clapperboard' },
  { id: 'store', label: 'Shop', i18n: 'nav.shop', icon: '🛒', picture: 'shopping-bag' },
  { id: 'free-models', label: 'Free Events', i18n: 'nav.freeModels', icon: '🎁', picture: 'gift' },
  { id: 'tutorial', label: 'Tutorial', i18n: 'nav.tutorial', icon: '📖', picture: 'book-open' },
  { id: 'douyin', label: '申请授权书', icon: '🎥', picture: 'file-badge' },
  { id: 'artwork', label: '周边插图', icon: '🎨', picture: 'heart' },
  { id: 'settings', label: 'Settings', i18n: 'nav.settings', icon: '⚙️', picture: 'settings' },
  { id: 'global-shop', label: 'Shop', i18n: 'nav.globalShop', icon: '🛍️', picture: 'shopping-bag' },
] as const

export type PageId = (typeof pages)[number]['id']

export interface PageDefinition {
  readonly id: PageId
  /** Shown where the page has no text key. */
  readonly label: string
  /** Text key of the page's name. */
  readonly i18n?: string
  readonly icon: string
  /** Of Lucide; it covers the emoji. */
  readonly picture: string
}

export const navDefinitions: readonly PageDefinition[] = pages

export const navPlaces: NavPlaces<PageId> = {
  type: 'page',
  ids: pages.map(({ id }) => id),
  usual: [
    'models',
    'live-presets',
    'store',
    { type: 'separator', id: 'primary-separator' },
    'artwork',
    'tutorial',
    'douyin',
    'free-models',
    { type: 'separator', id: 'settings-separator' },
    'settings',
  ],
}
