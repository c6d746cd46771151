import { CP_STATE_KEY } from './cp-state.ts'

/**
 * Writes data that exists only in local storage. If the storage is full, copies of data that is also in files are
 * deleted first. Throws when even that frees too little.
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

/** Returns the keys of copies that may be deleted, since the next start writes them again. */
function copies(): string[] {
  const catalogues = Object.keys(localStorage).filter(key => key.startsWith('models.catalog.cache::'))
  return [...catalogues, ...(localStorage.getItem(CP_STATE_KEY) === null ? [] : [CP_STATE_KEY])]
}
