import path from 'node:path'
import { delay } from '../../shared/async/time-limit.ts'
import { windowsFolder } from '../environment.ts'
import { holderOf, holdName } from '../held-names.ts'
import { loadKoffi } from '../koffi.ts'
import { startDetached } from '../processes.ts'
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
 * Has the user's desktop, which is no administrator, start the launcher of this user-data folder. True when one runs
 * then. The new one may come back with the rights all the same: to it this gives false at once.
 */
export async function startAsUser(folder: string): Promise<boolean> {
  const name = lockName(folder)
  const attempt = await holdName(`${name}-as-user`)
  if (!attempt) return false
  const desktop = path.join(windowsFolder(), 'explorer.exe')
  await startDetached(desktop, [process.execPath], { folder: path.dirname(process.execPath), hasWindow: true })
  const deadline = Date.now() + 10_000
  let isThere = false
  while (!isThere && Date.now() < deadline) {
    await delay(100)
    isThere = (await holderOf(name)) !== null
  }
  await attempt.release()
  return isThere
}
