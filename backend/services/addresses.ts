import { isSecure } from '../../shared/secure-address.ts'
import { ServiceFailure } from './failures.ts'

/** The maker's web services. Each address is a setting; a build may write it in the place of its variable. */
const settings = {
  account: () => process.env.QUOREL_ACCOUNT_SERVICE,
  shop: () => process.env.QUOREL_SHOP_SERVICE,
  letters: () => process.env.QUOREL_LETTER_SERVICE,
  freeModels: () => process.env.QUOREL_FREE_MODEL_SERVICE,
  models: () => process.env.QUOREL_MODEL_SERVICE,
}

export type ServiceName = keyof typeof settings

/** Throws a failure for the user when this copy of the launcher does not know where the service is. */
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
