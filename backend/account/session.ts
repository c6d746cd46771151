import { randomUUID } from 'node:crypto'
import { chmod, mkdir } from 'node:fs/promises'
import { backendStateFolder } from '../../platform/folders.ts'
import { protectText, readProtectedText } from '../../platform/protected-text.ts'
import { isRecord, recordOf, textOf } from '../../shared/records.ts'
import { changeStateFile, readStateFile } from '../state-file.ts'

const storedIn = 'account_session.json'

/** Returns the token of the signed-in account, or null. */
export async function readSession(): Promise<string | null> {
  return tokenIn(await readStateFile(storedIn))
}

/**
 * Call this when the user signs in or out or requests a code. Returns an id for `endSignIn`. Earlier sign-ins that still
 * wait for the service change nothing any more, so that the user's last choice holds.
 */
export async function beginSessionChange(): Promise<string> {
  await mkdir(backendStateFolder(), { recursive: true })
  await chmod(backendStateFolder(), 0o700)
  const change = randomUUID()
  await changeStateFile(storedIn, stored => ({ ...recordOf(stored), change }))
  return change
}

/**
 * Stores the session that a sign-in has brought, if any. Returns false and stores nothing when the user has made another
 * choice since the sign-in began.
 */
export async function endSignIn(change: string, token: string | null): Promise<boolean> {
  let isLatest = false
  await changeStateFile(storedIn, stored => {
    isLatest = recordOf(stored).change === change
    return isLatest && token ? { change, session: protectText(token) } : stored
  })
  return isLatest
}

/** Deletes the stored session, unless another command has stored a newer one. */
export function forgetSession(token: string): Promise<void> {
  return changeStateFile(storedIn, stored => (tokenIn(stored) === token ? { change: recordOf(stored).change } : stored))
}

function tokenIn(stored: unknown): string | null {
  return isRecord(stored) ? readProtectedText(textOf(stored.session)) : null
}
