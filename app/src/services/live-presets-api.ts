import { livePresetRequests } from '../../bridge/live-presets.ts'
import type { ArgumentsOf, MembersOf } from '../../bridge/panel/request.ts'
import { features } from '../config/features.ts'
import type { ApiService, FlatAnswer } from './api-service.ts'

type Requests = typeof livePresetRequests
type Name = keyof Requests

/** As the requests of the same names, but no call rejects. */
type Operations = {
  [Asked in Name]: (...args: ArgumentsOf<Requests[Asked]>) => Promise<FlatAnswer<MembersOf<Requests[Asked]>>>
}

declare module './api-service.ts' {
  interface ApiService extends Operations {}
}

export function installLivePresetsApi(service: ApiService): void {
  for (const name of Object.keys(livePresetRequests) as Name[]) {
    const { form, fallback } = livePresetRequests[name]
    const operation = function (this: ApiService, payload: object = {}) {
      const edition = name === 'officialLivePresetWorkflow' ? { edition: features.getEdition() } : {}
      return this._invokeData(name, form === 'record' ? [{ ...edition, ...payload }] : [], fallback)
    }
    Object.assign(service, { [name]: operation })
  }
}
