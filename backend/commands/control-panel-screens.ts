import { type Display, displays, windowTitles } from '../../platform/windows-screens.ts'
import { panelCommand } from './control-panel.ts'

export interface WindowList {
  readonly windows: readonly { readonly title: string }[]
}

export interface DisplayList {
  readonly displays: readonly Display[]
}

/**
 * What the colour overlay can take its colour from. VTube Studio captures windows and named screens on Windows only, and
 * looks for the same texts.
 */
export const listWindows = panelCommand<WindowList>(async () => {
  const titles = process.platform === 'win32' ? windowTitles() : []
  return { success: true, windows: titles.map(title => ({ title })) }
})

export const listDisplays = panelCommand<DisplayList>(async () => ({
  success: true,
  displays: process.platform === 'win32' ? displays() : [],
}))
