import { readStored, writeStored } from '../services/stored-json.ts'

const THEME_KEY = 'vessarine_theme'

/** Applies the user's theme and returns its name. */
export function showStoredTheme(): string {
  const theme = String(readStored(THEME_KEY) ?? 'light')
  document.documentElement.dataset.theme = theme
  return theme
}

export function storeTheme(theme: string): void {
  writeStored(THEME_KEY, theme)
}
