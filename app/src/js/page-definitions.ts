import type { NavTargets } from '../components/sidebar/nav-layout.ts'

/** All pages that the sidebar can show. The id of a page's container is `page-` and the page's own id. */
const pages = [
  { id: 'models', label: 'Models', i18n: 'nav.models', icon: '📦', lucideIcon: 'users-round' },
  { id: 'live-presets', label: 'Live Presets', i18n: 'nav.livePresets', icon: '🎬', lucideIcon: 'clapperboard' },
  { id: 'store', label: 'Shop', i18n: 'nav.shop', icon: '🛒', lucideIcon: 'shopping-bag' },
  { id: 'free-models', label: 'Free Events', i18n: 'nav.freeModels', icon: '🎁', lucideIcon: 'gift' },
  { id: 'tutorial', label: 'Tutorial', i18n: 'nav.tutorial', icon: '📖', lucideIcon: 'book-open' },
  { id: 'douyin', label: '申请授权书', icon: '🎥', lucideIcon: 'file-badge' },
  { id: 'artwork', label: '周边插图', icon: '🎨', lucideIcon: 'heart' },
  { id: 'settings', label: 'Settings', i18n: 'nav.settings', icon: '⚙️', lucideIcon: 'settings' },
  { id: 'global-shop', label: 'Shop', i18n: 'nav.globalShop', icon: '🛍️', lucideIcon: 'shopping-bag' },
] as const

export type PageId = (typeof pages)[number]['id']

export interface PageDefinition {
  readonly id: PageId
  /** Shown until the texts are loaded, and for pages without a text key. */
  readonly label: string
  readonly i18n?: string
  readonly icon: string
  /** Name of the Lucide icon, which covers the emoji. */
  readonly lucideIcon: string
}

export const navDefinitions: readonly PageDefinition[] = pages

export const navDefaults: NavTargets<PageId> = {
  type: 'page',
  ids: pages.map(({ id }) => id),
  defaultLayout: [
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
