import { keepBrowserZoomAway } from './browser-zoom.ts'
import { keepSelectionInFields } from './select-all.ts'
import { showStoredSidebarWidth } from './sidebar-width.ts'
import { showStoredTheme } from './theme.ts'

// Runs before anything is drawn, so that neither the theme nor the sidebar's width changes before the user's eyes
showStoredTheme()
showStoredSidebarWidth()
keepBrowserZoomAway()
keepSelectionInFields()
