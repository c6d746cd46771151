import os from 'node:os'

/**
 * Writes a record as JSON for other computers. Paths on this computer would reveal the user's name, so they become
 * empty texts.
 */
export function portableJson(content: unknown): string {
  return JSON.stringify(content, (_member, value) => (isOwnPath(value) ? '' : value), 2)
}

function isOwnPath(value: unknown): boolean {
  if (typeof value !== 'string') return false
  return /^((file:)?[a-z]:[\\/]|file:[\\/]|\\\\)/i.test(value) || ownFolders.some(folder => value.startsWith(folder))
}

/** Folders that begin the user's own paths on systems without drive letters. */
const ownFolders = [os.homedir(), os.tmpdir()].filter(folder => folder.length > 1)
