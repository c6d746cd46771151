import { CP_STATE_KEY } from './cp-state.ts'

/**
 * Writes what only the page's local storage holds. When that is full, copies of what stands in files too make room, the
 * easiest to replace first. Throws when even that is not enough.
 */
export function keepLocally(key: string, text: string): void {
  try {
    localStorage.setItem(key, text)
  } catch (error) {
    const copy = copies().find(name => name !== key)
    if (copy === undefined) throw error
    localStorage.removeItem(copy)
    keepLocally(key, text)
  }
}

/** The next start makes them again. */
function copies(): string[] {
  const catalogues = Object.keys(localStorage).filter(key => key.startsWith('models.catalog.cache::'))
  return [...catalogues, ...(localStorage.getItem(CP_STATE_KEY) === null ? [] : [CP_STATE_KEY])]
}
