import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { existsIfReadable } from './file-lookup.ts'
import { backendStateFolder } from './folders.ts'
import { protect, unprotect } from './windows-protection.ts'

/** Encrypts a text so that only this user can read it, on this computer. */
export function protectText(text: string): string {
  if (process.platform === 'win32') return protect(Buffer.from(text))
  const nonce = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', ownKey(), nonce)
  return Buffer.concat([nonce, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()]).toString('base64')
}

/** Null when the text was encrypted for another user, or is damaged. */
export function readProtectedText(text: string): string | null {
  try {
    if (process.platform === 'win32') return unprotect(text).toString()
    const bytes = Buffer.from(text, 'base64')
    const decipher = createDecipheriv('aes-256-gcm', ownKey(), bytes.subarray(0, 12), { authTagLength: 16 })
    decipher.setAuthTag(bytes.subarray(-16))
    return Buffer.concat([decipher.update(bytes.subarray(12, -16)), decipher.final()]).toString()
  } catch {
    return null
  }
}

/**
 * Systems other than Windows don't protect secrets for a user. A key in a file of its own at least keeps them out of
 * copied state files.
 */
function ownKey(): Buffer {
  const file = path.join(backendStateFolder(), 'protection.key')
  if (!existsIfReadable(file)) makeKey(file)
  return readFileSync(file)
}

/** Creates the key. If several processes do that at the same time, all use the first one's. */
function makeKey(file: string): void {
  mkdirSync(path.dirname(file), { recursive: true })
  const own = `${file}.${process.pid}`
  writeFileSync(own, randomBytes(32), { mode: 0o600 })
  try {
    linkSync(own, file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  } finally {
    rmSync(own)
  }
}
