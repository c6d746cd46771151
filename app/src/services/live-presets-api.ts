import type { ArgumentsFor } from '../../bridge/table.ts'
import { features } from '../config/features.ts'
import type { ApiService } from './api-service.ts'

const operations = {
  /** Returns a workflow of a live preset. Uses this edition if the caller names none. */
  officialLivePresetWorkflow(this: ApiService, request: ArgumentsFor<'officialLivePresetWorkflow'>[0]) {
    return this._requestOrFailure(
      'officialLivePresetWorkflow',
      request && { edition: features.getEdition(), ...request },
    )
  },
}

export type LivePresetOperations = typeof operations

declare module './api-service.ts' {
  interface ApiService extends LivePresetOperations {}
}

export function installLivePresetsApi(service: ApiService): void {
  Object.assign(service, operations)
}
