import { onTestFinished, vi } from 'vitest'
import { type Change, withChanges } from '../../../shared/record-changes.ts'
import type { UnknownRecord } from '../../../shared/records.ts'

/** Stands in for the settings file and local storage in tests. */
export interface FakeStorage {
  file: UnknownRecord
  local: Record<string, string>
  /** Another program locks the settings file, so it can't be read. */
  fileLocked: boolean
  diskFull: boolean
  localFull: boolean
  /** Drive letter that the main process uses when the settings have none. */
  drive: string
}

/** Lasts until the test ends. Warnings about damaged or locked records are kept off the console. */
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
