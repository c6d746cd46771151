import { type Display, displays, windowTitles } from '../../platform/windows-screens.ts'
import { panelCommand } from './control-panel.ts'

export interface WindowList {
  readonly windows: readonly { readonly title: string }[]
}

export interface DisplayList {
  readonly displays: readonly Display[]
}

/**
 * Lists the windows and screens that the colour overlay can take its colour from. VTube Studio finds them by these
 * texts, and captures windows and named screens on Windows only.
 */
export const listWindows = panelCommand<WindowList>(async () => {
  const titles = process.platform === 'win32' ? windowTitles() : []
  return { success: true, windows: titles.map(title => ({ title })) }
})

export const listDisplays = panelCommand<DisplayList>(async () => ({
  success: true,
  displays: process.platform === 'win32' ? displays() : [],
}))
