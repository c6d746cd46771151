import { isRecord } from '../../shared/records.ts'

/** One of the outside addresses that the main process needs itself; null when it is not set. */
export function mainAddress(name: 'filingOrigin'): string | null {
  const addresses: unknown = JSON.parse(process.env.LAUNCHER_ADDRESSES || '{}')
  const address = isRecord(addresses) ? addresses[name] : null
  return typeof address === 'string' && URL.canParse(address) ? address : null
}
