import { chmod, mkdir } from 'node:fs/promises'
import { backendStateFolder } from '../../platform/folders.ts'
import { protectText, readProtectedText } from '../../platform/protected-text.ts'
import { isRecord, textOf } from '../../shared/records.ts'
import { changeStateFile, readStateFile, writeStateFile } from '../state-file.ts'

const storedIn = 'account_session.json'

/** Returns the token of the signed-in account, or null. */
export async function readSession(): Promise<string | null> {
  return tokenIn(await readStateFile(storedIn))
}

export async function storeSession(token: string): Promise<void> {
  await mkdir(backendStateFolder(), { recursive: true })
  await chmod(backendStateFolder(), 0o700)
  await writeStateFile(storedIn, { session: protectText(token) })
}

/** Deletes the stored session, unless another command has stored a newer one. */
export function forgetSession(token: string): Promise<void> {
  return changeStateFile(storedIn, stored => (tokenIn(stored) === token ? null : stored))
}

function tokenIn(stored: unknown): string | null {
  return isRecord(stored) ? readProtectedText(textOf(stored.session)) : null
}
