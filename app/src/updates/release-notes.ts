import { recordsIn, textOf, type UnknownRecord } from '../../../shared/records.ts'
import type { Edition } from '../config/features.ts'

/** Where the installer of a release lies, in the order in which to try. The Chinese service holds no files of that size. */
export function installerAddresses(release: UnknownRecord, edition: Edition): readonly string[] {
  const noted = notedAddresses(textOf(release.body))
  if (edition === 'cn') return noted
  const assets = recordsIn(release.assets)
  const installer = assets
    .filter(asset => textOf(asset.name).toLowerCase().endsWith('.exe'))
    .map(asset => textOf(asset.browser_download_url))
    .find(Boolean)
  return [...new Set(installer ? [installer, ...noted] : noted)]
}

/** People write these notes by hand, and launchers of all versions read them. */
export function notedAddresses(notes: string): readonly string[] {
  const list = /DOWNLOAD_URL_V3\s*[=:]\s*([^\r\n]+)/i.exec(notes)?.[1] ?? ''
  const several = list
    .trim()
    .replace(/^[[【]/, '')
    .replace(/[\]】]$/, '')
    .split(/[,，]/)
    .map(address => address.trim())
    .filter(address => /^https?:\/\//i.test(address))
  const single =
    /DOWNLOAD_URL_V2[=:]\s*(https?:\/\/\S+)/i.exec(notes)?.[1] ??
    /DOWNLOAD_URL[=:]\s*(https?:\/\/\S+)/i.exec(notes)?.[1]
  return [...new Set(single ? [...several, single] : several)]
}
