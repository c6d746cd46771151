import path from 'node:path'
import { delay } from '../../shared/async/time-limit.ts'
import { windowsFolder } from '../environment.ts'
import { loadKoffi } from '../koffi.ts'
import { acquireNameLock, isNameLocked } from '../name-lock.ts'
import { startDetached } from '../processes.ts'
import { writeShortcut } from '../windows-shortcut.ts'
import { lockName } from './instance-lock.ts'

/** True when this program was started as administrator, while other programs of the user were not. */
export function runsAsAdministrator(): boolean {
  if (process.platform !== 'win32') return false
  const library = loadKoffi().load('advapi32.dll')
  const openToken = library.func(
    'int32_t __stdcall OpenProcessToken(intptr_t process, uint32_t access, _Out_ intptr_t *token)',
  )
  const readToken = library.func(
    'int32_t __stdcall GetTokenInformation(intptr_t token, int kind, _Out_ uint32_t *value, uint32_t size, _Out_ uint32_t *length)',
  )
  const [ownProcess, readAccess, rightsBesideOthers, raised] = [-1, 8, 18, 2]
  const token = [0]
  const value = [0]
  openToken(ownProcess, readAccess, token)
  readToken(token[0], rightsBesideOthers, value, 4, [0])
  return value[0] === raised
}

/**
 * Starts the launcher again through the user's desktop, which has no administrator rights. True when a launcher runs
 * then. False at once when one already runs, or when the new one has the rights again: otherwise each start would cause
 * the next, with a question from Windows every time.
 */
export async function startAsUser(folder: string, items: readonly string[]): Promise<boolean> {
  const name = lockName(folder)
  const attemptLock = (await isNameLocked(name)) ? null : await acquireNameLock(`${name}-as-user`)
  if (!attemptLock) return false
  try {
    const startOptions = { folder: path.dirname(process.execPath), hasWindow: true }
    // The desktop passes no arguments on, but opens shortcuts that have some. It may do so late, so the shortcut isn't
    // deleted
    const shortcut = path.join(folder, 'start.lnk')
    if (items.length > 0)
      writeShortcut(shortcut, { program: process.execPath, items, isMinimised: false, ...startOptions })
    const start = items.length > 0 ? shortcut : process.execPath
    await startDetached(path.join(windowsFolder(), 'explorer.exe'), [start], startOptions)
    const deadline = Date.now() + 10_000
    while (!(await isNameLocked(name))) {
      if (Date.now() > deadline) return false
      await delay(100)
    }
    return true
  } finally {
    await attemptLock.release()
  }
}
