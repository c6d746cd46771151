import path from 'node:path'
import { delay } from '../../shared/async/time-limit.ts'
import { windowsFolder } from '../environment.ts'
import { holderOf, holdName } from '../held-names.ts'
import { loadKoffi } from '../koffi.ts'
import { startDetached } from '../processes.ts'
import { writeShortcut } from '../windows-shortcut.ts'
import { lockName } from './instance-lock.ts'

/** True when this program was started as administrator, and other programs of its user are not. */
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
 * Has the user's desktop, which is no administrator, start the launcher of this user-data folder with these arguments.
 * True when one runs then. The new one may come back with the rights all the same: to it this gives false at once, and so
 * it does when a launcher runs already. Else each start would bring the next, with a question of Windows every time.
 */
export async function startAsUser(folder: string, items: readonly string[]): Promise<boolean> {
  const name = lockName(folder)
  const attempt = (await holderOf(name)) === null ? await holdName(`${name}-as-user`) : null
  if (!attempt) return false
  try {
    const place = { folder: path.dirname(process.execPath), hasWindow: true }
    // The desktop passes no arguments on, but opens shortcuts that hold some. It may do so late, so this one stays
    const shortcut = path.join(folder, 'start.lnk')
    if (items.length > 0) writeShortcut(shortcut, { program: process.execPath, items, isMinimised: false, ...place })
    const start = items.length > 0 ? shortcut : process.execPath
    await startDetached(path.join(windowsFolder(), 'explorer.exe'), [start], place)
    const deadline = Date.now() + 10_000
    while ((await holderOf(name)) === null) {
      if (Date.now() > deadline) return false
      await delay(100)
    }
    return true
  } finally {
    await attempt.release()
  }
}
