import { isSecure } from '../../shared/secure-address.ts'
import { ServiceFailure } from './failures.ts'

/** Addresses of the maker's web services. A release build replaces each `process.env.NAME` with its value. */
const settings = {
  account: () => process.env.QUOREL_ACCOUNT_SERVICE,
  shop: () => process.env.QUOREL_SHOP_SERVICE,
  letters: () => process.env.QUOREL_LETTER_SERVICE,
  freeModels: () => process.env.QUOREL_FREE_MODEL_SERVICE,
  models: () => process.env.QUOREL_MODEL_SERVICE,
}

export type ServiceName = keyof typeof settings

/** Returns the address of a request. Throws a `ServiceFailure` when the service's address is unknown or insecure. */
export function addressOf(service: ServiceName, request: string): URL {
  const base = settings[service]()
  if (!base) throw new ServiceFailure('notSet')
  return secureAddress(`${base.replace(/\/$/, '')}/${request}`)
}

export function secureAddress(text: string): URL {
  const url = URL.parse(text)
  if (url && isSecure(url)) return url
  throw new ServiceFailure('notSecure')
}
