import { outsideAddresses } from './addresses.ts'

/** The hosts of the maker's shop, from which the page may show pictures and films; an empty text when none is set. */
export function shopHosts(): string {
  const { shopWebOrigin, shopFileOrigin, streamerIdPicture } = outsideAddresses()
  const hosts = [shopWebOrigin, shopFileOrigin, streamerIdPicture].map(address => URL.parse(String(address))?.origin)
  return [...new Set(hosts)].filter(Boolean).join(' ')
}
