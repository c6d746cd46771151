import { onTestFinished, vi } from 'vitest'
import { type Change, withChanges } from '../../../shared/record-changes.ts'
import type { UnknownRecord } from '../../../shared/records.ts'

/** The settings file and local storage as the page sees them, for tests. */
export interface FakeStorage {
  file: UnknownRecord
  local: Record<string, string>
  /** Another program holds the file, and it cannot be read. */
  fileLocked: boolean
  diskFull: boolean
  localFull: boolean
  /** The main process goes by it when the settings name none. */
  drive: string
}

/** Lasts until the test ends. What the services say about damaged or locked records stays off the console. */
export function useFakeStorage(content: Partial<FakeStorage> = {}): FakeStorage {
  for (const method of ['warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  onTestFinished(() => {
    vi.unstubAllGlobals()
    vi.restoreAllMocks()
  })
  const isFine = { fileLocked: false, diskFull: false, localFull: false }
  const storage = { file: {}, local: {}, drive: 'O', ...isFine, ...content }
  vi.stubGlobal('launcher', {
    readSharedStateSync(key: string) {
      if (storage.fileLocked) throw new Error('EBUSY')
      return structuredClone(storage.file[key] ?? null)
    },
    readVirtualDriveSync: () => storage.drive,
    async changeSharedState(changes: readonly Change[]) {
      storage.file = withChanges(storage.file, structuredClone(changes))
      return storage.diskFull ? { success: false, code: 'ENOSPC' } : { success: true }
    },
  })
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.local[key] ?? null,
    setItem(key: string, text: string) {
      if (storage.localFull) throw new Error('QuotaExceededError')
      storage.local[key] = text
    },
    removeItem(key: string) {
      delete storage.local[key]
    },
  })
  return storage
}
