import { recordsIn, textOf, type UnknownRecord } from '../../../shared/records.ts'
import type { Edition } from '../config/features.ts'

/**
 * Returns the addresses of a release's installer, in the order to try. The Chinese edition uses only those in the
 * release notes, since its service can't store files of that size.
 */
export function installerAddresses(release: UnknownRecord, edition: Edition): readonly string[] {
  const fromNotes = addressesInNotes(textOf(release.body))
  if (edition === 'cn') return fromNotes
  const assets = recordsIn(release.assets)
  const installer = assets
    .filter(asset => textOf(asset.name).toLowerCase().endsWith('.exe'))
    .map(asset => textOf(asset.browser_download_url))
    .find(Boolean)
  return [...new Set(installer ? [installer, ...fromNotes] : fromNotes)]
}

/**
 * Reads the download addresses from release notes. The notes are written by hand, and launchers of all versions read
 * them.
 */
export function addressesInNotes(notes: string): readonly string[] {
  const list = /DOWNLOAD_URL_V3\s*[=:]\s*([^\r\n]+)/i.exec(notes)?.[1] ?? ''
  const addresses = list
    .trim()
    .replace(/^[[【]/, '')
    .replace(/[\]】]$/, '')
    .split(/[,，]/)
    .map(address => address.trim())
    .filter(address => /^https?:\/\//i.test(address))
  const lastAddress =
    /DOWNLOAD_URL_V2[=:]\s*(https?:\/\/\S+)/i.exec(notes)?.[1] ??
    /DOWNLOAD_URL[=:]\s*(https?:\/\/\S+)/i.exec(notes)?.[1]
  return [...new Set(lastAddress ? [...addresses, lastAddress] : addresses)]
}
