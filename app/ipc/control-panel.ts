import { delay } from '../../shared/async/time-limit.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { controlPanelRequests, type PanelAnswer } from '../bridge/control-panel.ts'
import { registerHandlers } from '../bridge/host.ts'
import {
  coalesceLiveRead,
  exclusiveLocalJson,
  invoke,
  liveMove,
  liveVts,
  liveVtsRetry,
  liveVtsWithLocalFallback,
  localJson,
  localWithVtsPath,
} from '../lib/panel-routes.ts'
import { withPictureAddresses } from '../lib/pictures.ts'
import { withVtsArg } from '../lib/python-bridge.ts'
import { vtsLiveBridge } from '../lib/vts-live-bridge.ts'
import { exportShare, importAssets, importShare, installBundleAssets, selectAudioFile } from './control-panel-files.ts'
import {
  asFlag,
  given,
  itemLoad,
  itemMove,
  itemState,
  itemUnload,
  modelMove,
  present,
} from './control-panel-payloads.ts'

export function register(): void {
  registerHandlers(controlPanelRequests, {
    cpGetCurrentModel: () => coalesceLiveRead('get_current_model', () => liveVts('get_current_model', {}, 5000)),
    cpGetHotkeys: () => coalesceLiveRead('get_hotkeys', () => liveVts('get_hotkeys', {}, 12_000)),
    cpTriggerHotkey: hotkeyId => liveVts('trigger_hotkey', { hotkey_id: given(hotkeyId) }, 1500),
    cpUpdateHotkeyTriggers: update =>
      liveVts(
        'update_hotkey_triggers',
        {
          hotkey_id: given(update.hotkey_id, update.hotkeyId),
          triggers_json: given(update.triggers_json, update.triggersJson),
        },
        4000,
      ),
    cpUpdateMultipleHotkeyTriggers: update =>
      liveVts(
        'update_multiple_hotkey_triggers',
        { updates_json: given(update.updates_json, update.updatesJson) },
        4000,
      ),
    cpGetExpressionState: () => liveVts('expression_state', {}, 1500),
    cpReloadModel: () => liveVts('reload_model', {}, 6000),
    cpDeactivateAllExpressions: () => liveVts('deactivate_all_expressions', {}, 2500),
    cpClearAllTriggers: () => liveVts('clear_all_triggers', {}, 8000),
    cpGetAvailableModels: () =>
      coalesceLiveRead('available_models', async () =>
        withPictureAddresses(
          await liveVtsRetry('available_models', {}, { attempts: 2, timeoutMs: 10_000, delayMs: 600 }),
        ),
      ),
    cpLoadModel: modelId => loadModelResilient(given(modelId)),

    cpModelStyleCatalog: () => bridge(vtsLiveBridge.getModelStyleCatalog()),
    cpModelStyleSync: snapshot => bridge(vtsLiveBridge.syncModelStyles(snapshot)),
    cpModelStyleLayerSync: ({ layer, snapshot }) =>
      bridge(vtsLiveBridge.syncModelStyleLayer(String(layer || 'preset'), isRecord(snapshot) ? snapshot : {})),
    cpModelStyleStatus: () => bridge(vtsLiveBridge.getModelStyleStatus()),
    cpModelStyleReapply: options => bridge(vtsLiveBridge.reapplyModelStyles(options)),

    cpGetItems(includeAvailableFiles) {
      const full = asFlag(includeAvailableFiles, true)
      return coalesceLiveRead(full ? 'get_items:full' : 'get_items:scene', async () =>
        withPictureAddresses(
          await liveVts('get_items', { include_available_files: String(full) }, full ? 15_000 : 8000),
        ),
      )
    },
    cpLoadItem: item => liveVts('load_item', itemLoad(item), 16_000),
    cpUnloadItem: instance => liveVts('unload_item', itemUnload(instance), 12_000),
    cpUnloadAllItems: () => liveVts('unload_all_items', {}, 3000),
    cpGetItemAnimFrames: async fileName =>
      withPictureAddresses(await localWithVtsPath('cp-get-item-anim-frames', { item_file_name: text(fileName) })),
    cpFlipItem: (instanceId, flip) =>
      liveVts('flip_item', { item_instance_id: given(instanceId), item_flip: String(asFlag(flip, false)) }),
    cpUpdateItemState: state => liveVts('update_item_state', itemState(state)),
    cpMoveItem: move =>
      isLiveMove(move)
        ? liveMove(vtsLiveBridge.moveItem, move, 'VTS live move failed')
        : liveVts('move_item_full', itemMove(move)),
    cpCopyItemAsset: fileName => localWithVtsPath('cp-copy-item-asset', { item_file_name: text(fileName) }),
    cpDeleteItemAsset: fileName => liveVts('delete_item_asset', { item_file_name: given(fileName) }, 4000),
    cpPrepareItemScene: prepareItemScene,
    cpGetItemSceneEditor: scene => localJson('cp-get-item-scene-editor', scene),
    cpSaveItemSceneEditor: scene => localJson('cp-save-item-scene-editor', scene),
    cpGenerateVideoHtml: video => localJson('cp-generate-video-html', video),

    cpImportAssets: importAssets,
    cpInstallBundleAssets: installBundleAssets,
    cpExportShare: exportShare,
    cpImportShare: importShare,
    cpSelectAudioFile: selectAudioFile,

    cpGetPPState: () => liveVts('get_pp_state'),
    cpActivatePPPreset: (presetName, fadeTime) =>
      liveVts('activate_pp_preset', present({ presetName: given(presetName), fadeTime }), 3500),
    cpDeactivateAllPP: fadeTime => liveVts('deactivate_all_pp', present({ fadeTime })),
    cpGetPPEffectsDetail: presetName => liveVts('get_pp_effects_detail', { presetName: given(presetName) }, 4000),
    cpUpdatePPValues: (valuesJson, fadeTime, setOthersDefault, usingRestricted) =>
      liveVts('update_pp_values', present({ valuesJson, fadeTime, setOthersDefault, usingRestricted })),
    cpSavePPPreset: presetName => liveVts('save_pp_preset', { pp_preset_name: given(presetName) }, 4000),
    cpDeletePPPreset: presetName => localWithVtsPath('cp-delete-pp-preset', { pp_preset_name: text(presetName) }),
    cpCopyPPPreset: (presetName, newName) =>
      localWithVtsPath('cp-copy-pp-preset', { pp_preset_name: text(presetName), pp_new_name: text(newName) }),

    cpListBackgrounds: async () => withPictureAddresses(await liveVts('list_backgrounds', {}, 5000)),
    cpGetModelConfigReloadStatus: options =>
      liveVtsWithLocalFallback('get_model_config_reload_status', 'cp-get-model-config-reload-status', options, 5000),
    cpWriteBgAndTrigger: ({ trigger_bg_name, reload_wait }) =>
      exclusiveLocalJson('cp-write-bg-and-trigger', {
        trigger_bg_name: given(trigger_bg_name),
        reload_wait: reload_wait ?? 4.0,
      }),
    cpSyncModelConfig: options => exclusiveLocalJson('cp-sync-model-config', options),
    cpDeleteBackgroundAsset: name => localWithVtsPath('cp-delete-bg-asset', { bg_name: text(name) }),
    cpPhysicsWind: opts => liveVts('physics_wind', { opts }, 3000),
    cpGetModelPosition: () => liveVts('get_model_position', {}, 1500),
    cpMoveModel: move =>
      isLiveMove(move)
        ? liveMove(vtsLiveBridge.moveModel, modelMove(move), 'VTS live model move failed')
        : liveVts('move_model', modelMove(move), 1500),

    cpCoListPresets: () => localWithVtsPath('cp-co-list-presets'),
    cpCoSaveCustom: ({ preset, preserveExisting, id }) =>
      localJson('cp-co-save-custom', {
        id: given(id, isRecord(preset) ? preset.id : undefined),
        preset,
        preserveExisting: preserveExisting === true,
      }),
    cpCoDeleteCustom: presetId => localWithVtsPath('cp-co-delete-custom', { preset_id: text(presetId) }),
    cpCoSaveWindow: ({ preset, id }) =>
      localJson('cp-co-save-window', { id: given(id, isRecord(preset) ? preset.id : undefined), preset }),
    cpCoDeleteWindow: presetId => localWithVtsPath('cp-co-delete-window', { preset_id: text(presetId) }),
    cpCoListWindows: () => invoke('cp-co-list-windows'),
    cpCoListDisplays: () => invoke('cp-co-list-displays'),
    cpCoNeedsReload: () => liveVts('co_needs_reload', {}, 5000),
    cpCoStatus: () => liveVts('co_status', {}, 5000),
    cpCoTrigger: opts => liveVts('co_trigger', { opts }, 30_000),
    cpCoReload: () => liveVts('co_reload', {}, 30_000),
  })
}

/** A load whose answer got lost may still have worked: the model that VTube Studio shows decides. */
async function loadModelResilient(modelId: unknown): Promise<PanelAnswer> {
  const load = await liveVtsRetry('load_model', { model_id: modelId }, { attempts: 2, timeoutMs: 12_000, delayMs: 650 })
  if (load.success) return load
  await delay(900)
  const current = await liveVtsRetry('get_current_model', {}, { attempts: 3, timeoutMs: 5000, delayMs: 500 })
  const model = [current.model, isRecord(current.data) ? current.data.model : null].find(isRecord) ?? {}
  if (!current.success || !modelId || model.modelID !== modelId) return load
  const previousError = load.error || (isRecord(load.data) && load.data.error) || ''
  return { success: true, recovered: true, modelID: modelId, model, previousError }
}

/** The bridge gives itself 24 s to show or take back a scene; its answer comes as it is. */
async function prepareItemScene(payload: UnknownRecord): Promise<PanelAnswer> {
  const answer: unknown = await vtsLiveBridge.call('prepare_item_scene', { ...payload, ...withVtsArg() }, 45_000)
  if (isRecord(answer)) return answer as PanelAnswer
  return {
    success: false,
    code: 'ITEM_SCENE_BRIDGE_FAILED',
    error: 'VTS Item Scene bridge returned no result',
  }
}

/** Fast moves go out as the newest position only. */
function isLiveMove(move: UnknownRecord): boolean {
  return move.live === true || move.fast === true
}

function bridge(answer: Promise<unknown>): Promise<PanelAnswer> {
  return answer as Promise<PanelAnswer>
}

function text(value: unknown): string {
  return String(value ?? '')
}
