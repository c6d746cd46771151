import { isRecord, type UnknownRecord } from '../../shared/records.ts'

/** The addresses of the maker's services, as far as they are set. A release has them written in. */
export function outsideAddresses(): UnknownRecord {
  const addresses: unknown = JSON.parse(process.env.LAUNCHER_ADDRESSES || '{}')
  return isRecord(addresses) ? addresses : {}
}

/** One of the outside addresses that the main process needs itself; null when it is not set. */
export function mainAddress(name: 'filingOrigin' | 'filingGuide'): string | null {
  const address = outsideAddresses()[name]
  return typeof address === 'string' && URL.canParse(address) ? address : null
}
