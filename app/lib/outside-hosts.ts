import { isRecord } from '../../shared/records.ts'

/** The hosts of the maker's shop, from which the page may show pictures and films; an empty text when none is set. */
export function shopHosts(): string {
  const addresses: unknown = JSON.parse(process.env.LAUNCHER_ADDRESSES || '{}')
  if (!isRecord(addresses)) return ''
  const { shopWebOrigin, shopFileOrigin, streamerIdPicture } = addresses
  const hosts = [shopWebOrigin, shopFileOrigin, streamerIdPicture].map(address => URL.parse(String(address))?.origin)
  return [...new Set(hosts)].filter(Boolean).join(' ')
}
