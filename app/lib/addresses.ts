import { isRecord, type UnknownRecord } from '../../shared/records.ts'

/** Returns the configured addresses of the maker's services. The build writes them into a release. */
export function outsideAddresses(): UnknownRecord {
  const addresses: unknown = JSON.parse(process.env.LAUNCHER_ADDRESSES || '{}')
  return isRecord(addresses) ? addresses : {}
}

/** Returns one configured address of the maker's services, or null. */
export function mainAddress(name: 'filingOrigin' | 'filingGuide'): string | null {
  const address = outsideAddresses()[name]
  return typeof address === 'string' && URL.canParse(address) ? address : null
}
