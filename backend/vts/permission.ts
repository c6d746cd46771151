import { chmod, mkdir } from 'node:fs/promises'
import path from 'node:path'
import { backendStateFolder } from '../../platform/folders.ts'
import { unlessLocked } from '../../platform/shared-file.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { productNames } from '../../shared/product-names.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { changeStateFile, readStateFile } from '../state-file.ts'
import type { Connection } from './connection.ts'
import { VtsRefusal } from './errors.ts'

const pluginDeveloper = 'Tavrin'
/** Name in permissions that were stored without one. VTube Studio accepts a token only with the name that got it. */
const firstPluginName = 'Vessarine'

/** Milliseconds for VTube Studio's answer: when busy, it can take more than 20 s. */
const checkTimeoutMs = 60_000
const questionTimeoutMs = 24 * 60 * 60_000

/**
 * Permissions are stored by folder, since each VTube Studio installation has its own list of plugins. `withdrawn`: the
 * user has removed the launcher from that list.
 */
type Permission =
  { readonly token: string; readonly pluginName: string } | { readonly refused: true; readonly withdrawn?: true }

/**
 * Signs in with the stored token, which VTube Studio must accept within `timeoutMs` milliseconds. Without a token the
 * user is asked. They may be on air, so they are not asked after a timeout, nor again after they have refused or
 * withdrawn the permission. Returns false when they have.
 */
export async function signIn(
  connection: Connection,
  folder: string,
  timeoutMs: number,
  onQuestion: () => void,
): Promise<boolean> {
  let tried = ''
  for (;;) {
    const stored = await readPermission(folder)
    if (stored && 'refused' in stored) return false
    if (stored && stored.token !== tried) {
      tried = stored.token
      if (await isAccepted(connection, stored, timeoutMs)) return true
      await noteWithdrawal(folder, tried)
      continue
    }
    onQuestion()
    // Lock the question until its answer is stored: another process of the launcher would ask again
    const question = path.join(backendStateFolder(), 'questions', keyOf(folder))
    const isOver = await unlessLocked(question, async () => {
      const isAnswered = JSON.stringify(await readPermission(folder)) !== JSON.stringify(stored)
      if (!isAnswered) await askAndStore(connection, folder)
      return true
    })
    if (!isOver) await waitForOtherProcess(connection)
  }
}

async function askAndStore(connection: Connection, folder: string): Promise<void> {
  const answer = await askUser(connection)
  if (answer === 'elsewhere') await delay(1000)
  else await changeAll(all => ({ ...all, [keyOf(folder)]: answer }))
}

/** Waits while another process asks the user. Throws when VTube Studio has closed. */
async function waitForOtherProcess(connection: Connection): Promise<void> {
  await delay(1000)
  await connection.request('APIStateRequest', undefined, checkTimeoutMs)
}

export async function isRefused(folder: string): Promise<boolean> {
  const stored = await readPermission(folder)
  return stored !== null && 'refused' in stored
}

/** Stores that the user has withdrawn the permission, unless another process has stored a new token meanwhile. */
function noteWithdrawal(folder: string, token: string): Promise<void> {
  return changeAll(all => {
    const stored = all[keyOf(folder)] ?? all['']
    const isSame = isRecord(stored) && stored.token === token
    return isSame ? { ...all, [keyOf(folder)]: { refused: true, withdrawn: true } } : all
  })
}

/**
 * Lets the next sign-in ask the user again after they have withdrawn the permission. Returns false when they have
 * refused it instead.
 */
export async function forgetWithdrawal(folder: string): Promise<boolean> {
  const stored = await readPermission(folder)
  const isWithdrawn = stored !== null && 'refused' in stored && stored.withdrawn === true
  if (isWithdrawn) await changeAll(all => ({ ...all, [keyOf(folder)]: {} }))
  return isWithdrawn
}

/** Lets the next sign-in ask the user again. Call it when the user starts VTube Studio from the launcher. */
export async function forgetRefusal(folder: string): Promise<void> {
  if (!(await isRefused(folder))) return
  const isOver = ([key, stored]: [string, unknown]) =>
    (key === '' || key === keyOf(folder)) && isRecord(stored) && stored.refused === true
  await changeAll(all => Object.fromEntries(Object.entries(all).filter(entry => !isOver(entry))))
}

async function isAccepted(
  connection: Connection,
  { token, pluginName }: { readonly token: string; readonly pluginName: string },
  timeoutMs: number,
): Promise<boolean> {
  const data = { pluginName, pluginDeveloper, authenticationToken: token }
  return (await connection.request('AuthenticationRequest', data, timeoutMs)).authenticated
}

/** `elsewhere`: another process of the launcher is already asking the user, and will store the answer. */
async function askUser(connection: Connection): Promise<Permission | 'elsewhere'> {
  // VTube Studio shows this name in its question and in its list of plugins
  const pluginName = productNames[process.env.LAUNCHER_EDITION === 'cn' ? 'cn' : 'global']
  try {
    const plugin = { pluginName, pluginDeveloper }
    const answer = await connection.request('AuthenticationTokenRequest', plugin, questionTimeoutMs)
    return { token: answer.authenticationToken, pluginName }
  } catch (error) {
    if (error instanceof VtsRefusal && error.errorID === 50) return { refused: true }
    if (error instanceof VtsRefusal && error.errorID === 51) return 'elsewhere'
    throw error
  }
}

const storedIn = 'vts_permissions.json'

async function readPermission(folder: string): Promise<Permission | null> {
  const all = await readAll()
  // The user may have been asked before the folder was known
  const stored = all[keyOf(folder)] ?? all['']
  if (!isRecord(stored)) return null
  if (stored.refused === true) return { refused: true, ...(stored.withdrawn === true ? { withdrawn: true } : {}) }
  const { token, pluginName } = stored
  return textOf(token) === '' ? null : { token: textOf(token), pluginName: textOf(pluginName) || firstPluginName }
}

async function readAll(): Promise<UnknownRecord> {
  const all = await readStateFile(storedIn)
  return isRecord(all) ? all : {}
}

async function changeAll(change: (permissions: UnknownRecord) => UnknownRecord): Promise<void> {
  // Only the user may read the folder: the tokens in it give access to VTube Studio
  await mkdir(backendStateFolder(), { recursive: true })
  await chmod(backendStateFolder(), 0o700)
  await changeStateFile(storedIn, stored => change(isRecord(stored) ? stored : {}))
}

function keyOf(folder: string): string {
  return folder === '' ? '' : path.resolve(folder).toLowerCase()
}
