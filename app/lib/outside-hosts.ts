import { outsideAddresses } from './addresses.ts'

/** The hosts of the maker's shop, from which the page may show pictures and films; an empty text when none is set. */
export function shopHosts(): string {
  const { shopWebOrigin, shopFileOrigin, streamerIdPicture } = outsideAddresses()
  return hostsOf(shopWebOrigin, shopFileOrigin, streamerIdPicture)
}

/** The host that plays the films of products. */
export function playerHost(): string {
  return hostsOf(outsideAddresses().videoPlayer)
}

function hostsOf(...addresses: readonly unknown[]): string {
  const hosts = addresses.map(address => URL.parse(String(address))?.origin)
  return [...new Set(hosts)].filter(Boolean).join(' ')
}
