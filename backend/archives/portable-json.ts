import os from 'node:os'
import { type WebPage, withoutWebPages } from '../../shared/web-pages.ts'

/**
 * Writes a record as JSON for other computers. Every record must go through this function before it leaves this one:
 *
 * - Paths on this computer would reveal the user's name, so they become empty texts.
 * - Pages from the web are removed from item scenes, and the addresses of other pages lose their parameters, since both
 *   can contain secret keys. These pages are added to `changed`, which the user should see.
 */
export function portableJson(content: unknown, changed: WebPage[] = []): string {
  const found: WebPage[] = []
  const portable = withoutWebPages(content, found)
  changed.push(...found)
  const addresses = [...new Set(found.map(({ address }) => address))]
  // An address can also be in a note, or in a member that only another version knows
  const withoutAddresses = (text: string) => addresses.reduce((rest, address) => rest.replaceAll(address, ''), text)
  const portableValue = (value: unknown) => (typeof value === 'string' ? withoutAddresses(value) : value)
  return JSON.stringify(portable, (_member, value) => (isOwnPath(value) ? '' : portableValue(value)), 2)
}

function isOwnPath(value: unknown): boolean {
  if (typeof value !== 'string') return false
  return /^((file:)?[a-z]:[\\/]|file:[\\/]|\\\\)/i.test(value) || ownFolders.some(folder => value.startsWith(folder))
}

/** Folders that begin the user's own paths on systems without drive letters. */
const ownFolders = [os.homedir(), os.tmpdir()].filter(folder => folder.length > 1)
