import { keepLocally } from '../services/keep-locally.ts'

const THEME_KEY = 'vessarine_theme'

/** Gives the page the theme that the user chose last, and says which. */
export function showStoredTheme(): string {
  const theme = localStorage.getItem(THEME_KEY) ?? 'light'
  document.documentElement.dataset.theme = theme
  return theme
}

export function storeTheme(theme: string): void {
  keepLocally(THEME_KEY, theme)
}
