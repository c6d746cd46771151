import { chmod, mkdir } from 'node:fs/promises'
import path from 'node:path'
import { backendStateFolder } from '../../platform/folders.ts'
import { unlessClaimed } from '../../platform/shared-file.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { changeStateFile, readStateFile } from '../state-file.ts'
import type { Connection } from './connection.ts'
import { VtsRefusal } from './errors.ts'

/** What the user sees in VTube Studio's question and in its list of plugins. */
const plugin = { pluginName: 'Vessarine', pluginDeveloper: 'Tavrin' }

/** A busy VTube Studio may be silent for 20 s and more. */
const longestSilence = 60_000
const questionLimit = 24 * 60 * 60_000

/**
 * Each VTube Studio folder keeps its own list of plugins, so permissions are stored by folder. `withdrawn`: there was one,
 * and VTube Studio does not know it any more.
 */
type Permission = { readonly token: string } | { readonly refused: true; readonly withdrawn?: true }

/**
 * Signs in with the stored token. The user is asked only when there has never been one, never after silence, and not
 * again once he has said no or has taken the permission back: he may be on air. Gives false for a no. VTube Studio has
 * `patience` milliseconds to look at the token.
 */
export async function signIn(
  connection: Connection,
  folder: string,
  patience: number,
  onQuestion: () => void,
): Promise<boolean> {
  let tried = ''
  for (;;) {
    const stored = await readPermission(folder)
    if (stored && 'refused' in stored) return false
    if (stored && stored.token !== tried) {
      tried = stored.token
      if (await isAccepted(connection, tried, patience)) return true
      await noteWithdrawal(folder, tried)
      continue
    }
    onQuestion()
    // Until its answer is stored, another process of ours would open the question anew
    const question = path.join(backendStateFolder(), 'questions', keyOf(folder))
    const isOver = await unlessClaimed(question, async () => {
      const isAnswered = JSON.stringify(await readPermission(folder)) !== JSON.stringify(stored)
      if (!isAnswered) await askAndStore(connection, folder)
      return true
    })
    if (!isOver) await waitForOthers(connection)
  }
}

async function askAndStore(connection: Connection, folder: string): Promise<void> {
  const answer = await askUser(connection)
  if (answer === 'elsewhere') await delay(1000)
  else await changeAll(all => ({ ...all, [keyOf(folder)]: answer }))
}

/** Fails when VTube Studio has gone meanwhile. */
async function waitForOthers(connection: Connection): Promise<void> {
  await delay(1000)
  await connection.request('APIStateRequest', undefined, longestSilence)
}

export async function isRefused(folder: string): Promise<boolean> {
  const stored = await readPermission(folder)
  return stored !== null && 'refused' in stored
}

/** Another process may have been given a new token meanwhile. */
function noteWithdrawal(folder: string, token: string): Promise<void> {
  return changeAll(all => {
    const stored = all[keyOf(folder)] ?? all['']
    const isSame = isRecord(stored) && stored.token === token
    return isSame ? { ...all, [keyOf(folder)]: { refused: true, withdrawn: true } } : all
  })
}

/** The user has just come in and may be asked again. False when he has said no himself since. */
export async function forgetWithdrawal(folder: string): Promise<boolean> {
  const stored = await readPermission(folder)
  const isWithdrawn = stored !== null && 'refused' in stored && stored.withdrawn === true
  if (isWithdrawn) await changeAll(all => ({ ...all, [keyOf(folder)]: {} }))
  return isWithdrawn
}

/** For when the user starts anew: the next sign-in may ask again. */
export async function forgetRefusal(folder: string): Promise<void> {
  if (!(await isRefused(folder))) return
  const isOver = ([key, stored]: [string, unknown]) =>
    (key === '' || key === keyOf(folder)) && isRecord(stored) && stored.refused === true
  await changeAll(all => Object.fromEntries(Object.entries(all).filter(entry => !isOver(entry))))
}

async function isAccepted(connection: Connection, authenticationToken: string, patience: number): Promise<boolean> {
  const data = { ...plugin, authenticationToken }
  return (await connection.request('AuthenticationRequest', data, patience)).authenticated
}

/** `elsewhere`: the question is already open, for another process of ours; its answer will be stored. */
async function askUser(connection: Connection): Promise<Permission | 'elsewhere'> {
  try {
    const answer = await connection.request('AuthenticationTokenRequest', plugin, questionLimit)
    return { token: answer.authenticationToken }
  } catch (error) {
    if (error instanceof VtsRefusal && error.errorID === 50) return { refused: true }
    if (error instanceof VtsRefusal && error.errorID === 51) return 'elsewhere'
    throw error
  }
}

const storedIn = 'vts_permissions.json'

async function readPermission(folder: string): Promise<Permission | null> {
  const all = await readAll()
  // The folder may have been unknown when the user was asked.
  const stored = all[keyOf(folder)] ?? all['']
  if (!isRecord(stored)) return null
  if (stored.refused === true) return { refused: true, ...(stored.withdrawn === true ? { withdrawn: true } : {}) }
  return textOf(stored.token) === '' ? null : { token: textOf(stored.token) }
}

async function readAll(): Promise<UnknownRecord> {
  const all = await readStateFile(storedIn)
  return isRecord(all) ? all : {}
}

async function changeAll(change: (permissions: UnknownRecord) => UnknownRecord): Promise<void> {
  // A token opens VTube Studio to whoever reads it.
  await mkdir(backendStateFolder(), { recursive: true })
  await chmod(backendStateFolder(), 0o700)
  await changeStateFile(storedIn, stored => change(isRecord(stored) ? stored : {}))
}

function keyOf(folder: string): string {
  return folder === '' ? '' : path.resolve(folder).toLowerCase()
}
