import type { LiveActions } from '../../backend/vts/actions/index.ts'
import { commandLimits, liveLimitOf } from '../../shared/live-limits.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import { MODEL_STYLE_REQUEST_TIMEOUT_MS, VtsLiveBridgeClient } from './live-bridge/client.ts'

export { BRIDGE_ERROR } from './live-bridge/errors.ts'
export { MODEL_STYLE_REQUEST_TIMEOUT_MS, VtsLiveBridgeClient }

export const sharedVtsLiveBridge = new VtsLiveBridgeClient('shared')

/**
 * The main process's connection to VTube Studio. All operations answer with a record when they fail; only
 * `runExclusiveOneShot` throws the errors of its operation.
 */
export const vtsLiveBridge = {
  call(action: keyof LiveActions, payload: UnknownRecord = {}, budgetMs?: number): Promise<unknown> {
    const request = { ...payload, action }
    return sharedVtsLiveBridge.request('call', request, budgetMs ?? liveLimitOf('call', request))
  },

  moveItem(payload: UnknownRecord): Promise<unknown> {
    const item = String(payload.instanceId || payload.item_instance_id || 'item')
    return sharedVtsLiveBridge.requestLatest('move_item', item, payload, commandLimits.move_item)
  },

  moveModel(payload: UnknownRecord): Promise<unknown> {
    return sharedVtsLiveBridge.requestLatest('move_model', 'model', payload, commandLimits.move_model)
  },

  getModelStyleCatalog(): Promise<unknown> {
    return sharedVtsLiveBridge.request('model_style_catalog', {}, commandLimits.model_style_catalog)
  },

  getModelStyleStatus(): Promise<unknown> {
    return sharedVtsLiveBridge.request('model_style_status', {}, commandLimits.model_style_status)
  },

  reapplyModelStyles(options?: unknown): Promise<unknown> {
    return sharedVtsLiveBridge.reapplyModelStyles(options)
  },

  syncModelStyles(snapshot?: unknown): Promise<unknown> {
    return sharedVtsLiveBridge.syncModelStyles(snapshot)
  },

  syncModelStyleLayer(layer?: string, snapshot?: unknown): Promise<unknown> {
    return sharedVtsLiveBridge.syncModelStyleLayer(layer, snapshot)
  },

  runExclusiveOneShot<Result>(
    operation: () => Promise<Result> | Result,
    options?: { readonly resume?: boolean },
  ): Promise<Result> {
    return sharedVtsLiveBridge.runExclusiveOneShot(operation, options)
  },

  /** Closes the bridge for good and waits at most 5 s for its child to exit. Never rejects. */
  closeAll(): Promise<PromiseSettledResult<void>[]> {
    return Promise.allSettled([sharedVtsLiveBridge.close()])
  },
}

process.on('exit', () => void vtsLiveBridge.closeAll())
