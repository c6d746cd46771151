import { disableBrowserZoom } from './browser-zoom.ts'
import { limitSelectAll } from './select-all.ts'
import { showStoredSidebarWidth } from './sidebar-width.ts'
import { showStoredTheme } from './theme.ts'

// Runs before the first paint, so that the user doesn't see the theme or the sidebar's width change
showStoredTheme()
showStoredSidebarWidth()
disableBrowserZoom()
limitSelectAll()
