import { outsideAddresses } from './addresses.ts'

/** Hosts of the maker's shop, from which the page may load images and videos. Empty when none is configured. */
export function shopHosts(): string {
  const { shopWebOrigin, shopFileOrigin, streamerIdPicture } = outsideAddresses()
  return hostsOf(shopWebOrigin, shopFileOrigin, streamerIdPicture)
}

/** Host of the player for product videos. */
export function playerHost(): string {
  return hostsOf(outsideAddresses().videoPlayer)
}

function hostsOf(...addresses: readonly unknown[]): string {
  const hosts = addresses.map(address => URL.parse(String(address))?.origin)
  return [...new Set(hosts)].filter(Boolean).join(' ')
}
