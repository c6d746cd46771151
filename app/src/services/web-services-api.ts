import { accountRequests } from '../../bridge/account.ts'
import { freeModelRequests } from '../../bridge/free-models.ts'
import { shopRequests } from '../../bridge/shop.ts'
import type { LauncherBridge } from '../../bridge/table.ts'
import type { ApiService } from './api-service.ts'

const requests = { ...accountRequests, ...shopRequests, ...freeModelRequests }
type Name = keyof typeof requests

/** As the requests of the same names, but no call rejects, and every answer has a code and a message. */
type Operations = {
  [Asked in Name]: (
    ...args: Parameters<LauncherBridge[Asked]>
  ) => Promise<Awaited<ReturnType<LauncherBridge[Asked]>> & { readonly code: string; readonly message: string }>
}

declare module './api-service.ts' {
  interface ApiService extends Operations {}
}

/** Account, shop and free models. */
export function installWebServicesApi(service: ApiService): void {
  for (const name of Object.keys(requests) as Name[]) {
    const operation = async function (this: ApiService, ...args: readonly unknown[]) {
      return { ...requests[name].fallback, ...(await this._invokeData(name, args)) }
    }
    Object.assign(service, { [name]: operation })
  }
}
