/*
 * Connects the control panel's requests with the live bridge to VTube Studio. Most handlers come
 * from the request table through handlersByRoute, and ownHandlers adds those that need code of
 * their own. These choose between the quick path for drags and the ordinary one, recover a model
 * load whose answer got lost, or hand over to the file and transfer modules. Answers go back as
 * records with a success member, and the page tells the outcome from that.
 */
import type { Failure } from '../../backend/failures.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord } from '../../shared/records.ts'
import type { Answer } from '../../shared/results.ts'
import {
  type ControlPanelRequests,
  controlPanelRequests,
  type LoadedModel,
  type PreparedItemScene,
} from '../bridge/control-panel.ts'
import { registerHandlers } from '../bridge/host.ts'
import { itemMove } from '../bridge/panel/items.ts'
import { modelMove } from '../bridge/panel/stage.ts'
import type { Handlers } from '../bridge/request.ts'
import {
  handlersByRoute,
  liveMove,
  liveVts,
  liveVtsRetry,
  liveVtsWithLocalFallback,
  type Unrouted,
} from '../lib/panel-routes.ts'
import { withVtsArg } from '../lib/python-bridge.ts'
import { stopTransfer } from '../lib/stoppable-transfer.ts'
import { vtsLiveBridge } from '../lib/vts-live-bridge.ts'
import { exportShare, importAssets, importShare, installBundleAssets, selectAudioFile } from './control-panel-files.ts'
import { playableFile } from './playable-file.ts'

export function register(): void {
  // Own handlers are spread last and therefore win over a generated handler of the same name.
  registerHandlers(controlPanelRequests, { ...handlersByRoute(controlPanelRequests), ...ownHandlers })
}

/** Handlers for requests that need more than their row in `app/bridge` describes. */
const ownHandlers: Handlers<Unrouted<ControlPanelRequests>> = {
  cpLoadModel: loadModelResilient,

  cpModelStyleCatalog: () => bridge(vtsLiveBridge.getModelStyleCatalog()),
  cpModelStyleStatus: () => bridge(vtsLiveBridge.getModelStyleStatus()),
  cpModelStyleSync: snapshot => bridge(vtsLiveBridge.syncModelStyles(snapshot)),
  // A missing layer means 'preset', and a snapshot that is no record is replaced by an empty one.
  cpModelStyleLayerSync: ({ layer, snapshot }) =>
    bridge(vtsLiveBridge.syncModelStyleLayer(String(layer || 'preset'), isRecord(snapshot) ? snapshot : {})),
  cpModelStyleReapply: options => bridge(vtsLiveBridge.reapplyModelStyles(options)),

  // A live move hands the page's record on unchanged, while an ordinary one is first renamed by
  // itemMove.
  cpMoveItem: move =>
    isLiveMove(move)
      ? liveMove(vtsLiveBridge.moveItem, move, 'VTS live move failed')
      : liveVts('move_item_full', itemMove(move)),
  // Both paths need modelMove here, which also leaves out members without a value.
  cpMoveModel: move =>
    isLiveMove(move)
      ? liveMove(vtsLiveBridge.moveModel, modelMove(move), 'VTS live model move failed')
      : liveVts('move_model', modelMove(move)),
  cpPrepareItemScene: prepareItemScene,

  cpGetModelConfigReloadStatus: changes =>
    liveVtsWithLocalFallback('get_model_config_reload_status', 'cp-get-model-config-reload-status', changes),

  cpImportAssets: importAssets,
  cpInstallBundleAssets: installBundleAssets,
  cpExportShare: exportShare,
  cpImportShare: importShare,
  cpStopTransfer: stopTransfer,
  cpSelectAudioFile: selectAudioFile,
  cpPlayableFile: playableFile,
}

/** Loads a model. If the answer gets lost, the load counts as successful when VTube Studio shows that model. */
async function loadModelResilient(modelId: string): Promise<Answer<LoadedModel>> {
  // With isFinal, a refusal ends the attempts after the first one instead of sending the same
  // request again.
  const retry = { attempts: 2, delayMs: 650, isFinal: isRefusal }
  const load = await liveVtsRetry<LoadedModel>('load_model', { model_id: modelId ?? '' }, retry)
  if (load.success) return load
  // No refusal means that the load may still be going on. So there is a pause of 900 ms and up to
  // three lookups; after a refusal, one lookup follows at once.
  const isSilent = !isRefusal(load)
  if (isSilent) await delay(900)
  const lookupRetry = { attempts: isSilent ? 3 : 1, delayMs: 500 }
  const current = await liveVtsRetry<LoadedModel>('get_current_model', {}, lookupRetry)
  // Gives back the failure of the load, not that of the lookup, because the load is what the page
  // asked for. An empty ID is ruled out first, since it could equal an empty modelID.
  if (!current.success || !modelId || current.model.modelID !== modelId) return load
  return { success: true, recovered: true, modelID: modelId, model: current.model, previousError: load.error ?? '' }
}

/** True when VTube Studio itself has refused a request, so that a retry won't help. */
function isRefusal({ data }: Failure): boolean {
  // The whole reply is kept under data. A broken connection brings a text code such as
  // BRIDGE_CLOSED but no numeric errorID, so it remains open to a retry.
  return isRecord(data) && typeof data.errorID === 'number'
}

/** Shows or undoes an item scene. The live bridge itself ends this after 24 s. */
async function prepareItemScene(scene: object): Promise<Answer<PreparedItemScene>> {
  // withVtsArg() comes last, so a member of the same name in the scene can't replace what it
  // supplies.
  const request = vtsLiveBridge.call('prepare_item_scene', { ...scene, ...withVtsArg() })
  const answer = await bridge<PreparedItemScene>(request)
  // The type promises a record, but bridge() checks nothing at run time, so an empty result is
  // turned into a failure here.
  if (isRecord(answer)) return answer
  return {
    success: false,
    code: 'ITEM_SCENE_BRIDGE_FAILED',
    error: 'VTS Item Scene bridge returned no result',
  }
}

/** True for moves during a drag: only the newest position is sent to VTube Studio. */
function isLiveMove(move: { readonly live?: boolean; readonly fast?: boolean }): boolean {
  // Compares with true itself, so a text such as 'true' does not select the quick path.
  return move.live === true || move.fast === true
}

/**
 * Only changes the type. Callers must know that the bridge's answer has these members.
 */
function bridge<Members extends object>(answer: Promise<unknown>): Promise<Answer<Members>> {
  return answer as Promise<Answer<Members>>
}
