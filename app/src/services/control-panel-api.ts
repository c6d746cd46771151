import { isRecord, type UnknownRecord } from '../../../shared/records.ts'
import type { LauncherBridge, RequestName } from '../../bridge/table.ts'
import { ApiService, type FlatResult } from './api-service.ts'
import { cpStateStore } from './cp-state-store.ts'

/** Operations that hand their arguments on as they are. */
const plainOperations = [
  'cpGetCurrentModel',
  'cpGetHotkeys',
  'cpTriggerHotkey',
  'cpGetExpressionState',
  'cpReloadModel',
  'cpDeactivateAllExpressions',
  'cpClearAllTriggers',
  'cpGetAvailableModels',
  'cpLoadModel',
  'cpModelStyleCatalog',
  'cpModelStyleSync',
  'cpModelStyleStatus',
  'cpModelStyleReapply',
  'cpPrepareItemScene',
  'cpGetItemSceneEditor',
  'cpSaveItemSceneEditor',
  'cpGenerateVideoHtml',
  'cpSelectAudioFile',
  'cpGetItems',
  'cpLoadItem',
  'cpUnloadItem',
  'cpUnloadAllItems',
  'cpGetItemAnimFrames',
  'cpFlipItem',
  'cpUpdateItemState',
  'cpMoveItem',
  'cpCopyItemAsset',
  'cpDeleteItemAsset',
  'cpGetPPState',
  'cpActivatePPPreset',
  'cpDeactivateAllPP',
  'cpGetPPEffectsDetail',
  'cpUpdatePPValues',
  'cpSavePPPreset',
  'cpDeletePPPreset',
  'cpCopyPPPreset',
  'cpListBackgrounds',
  'cpGetModelConfigReloadStatus',
  'cpSyncModelConfig',
  'cpDeleteBackgroundAsset',
  'cpPhysicsWind',
  'cpGetModelPosition',
  'cpCoListPresets',
  'cpCoDeleteCustom',
  'cpCoDeleteWindow',
  'cpCoListWindows',
  'cpCoListDisplays',
  'cpCoNeedsReload',
  'cpCoStatus',
  'cpCoReload',
] as const satisfies readonly RequestName[]

type PlainOperation = (typeof plainOperations)[number]

/** What a call that fails still gives its caller. */
const fallbacks: Partial<Record<PlainOperation, UnknownRecord>> = {
  cpGetAvailableModels: { models: [] },
  cpModelStyleCatalog: { groups: [] },
  cpGetItems: { items: [] },
  cpListBackgrounds: { backgrounds: [] },
  cpPrepareItemScene: {
    capability: 'vts_item_scene_1_35_10',
    capabilityUnavailable: true,
    reason: 'item_scene_bridge_unavailable',
  },
}

const modelMoveMembers = [
  'positionX',
  'positionY',
  'rotation',
  'size',
  'relative',
  'time',
  'live',
  'fast',
  'minIntervalSeconds',
] as const

export type ModelMove = { readonly [Member in (typeof modelMoveMembers)[number]]?: number | boolean }

const shapedOperations = {
  _cp(
    this: ApiService,
    method: RequestName,
    args: readonly unknown[] = [],
    fallback?: UnknownRecord,
  ): Promise<FlatResult> {
    return this._invokeData(method, args, fallback)
  },

  _cpObject(
    this: ApiService,
    method: RequestName,
    payload: UnknownRecord = {},
    fallback?: UnknownRecord,
  ): Promise<FlatResult> {
    return this._invokeData(method, payload, fallback)
  },

  cpUpdateHotkeyTriggers(this: ApiService, hotkeyId: string, triggers: unknown): Promise<FlatResult> {
    return this._cpObject('cpUpdateHotkeyTriggers', { hotkey_id: hotkeyId, triggers_json: JSON.stringify(triggers) })
  },

  cpUpdateMultipleHotkeyTriggers(this: ApiService, updates: unknown = {}): Promise<FlatResult> {
    return this._cpObject('cpUpdateMultipleHotkeyTriggers', { updates_json: JSON.stringify(updates) })
  },

  cpModelStyleLayerSync(this: ApiService, layer = 'preset', snapshot: UnknownRecord = {}): Promise<FlatResult> {
    return this._cpObject('cpModelStyleLayerSync', { layer, snapshot })
  },

  cpExportShare(this: ApiService, payload: UnknownRecord = {}): Promise<FlatResult> {
    const skipped = payload.skip_builtin_assets ?? skipsBuiltinAssets()
    return this._cpObject('cpExportShare', { ...payload, skip_builtin_assets: skipped })
  },

  cpImportShare(this: ApiService, payload: UnknownRecord): Promise<FlatResult> {
    return this._cpObject('cpImportShare', this._withRuntimeWatchdogContext(payload))
  },

  cpWriteBgAndTrigger(this: ApiService, backgroundName = '', reloadWait = 4): Promise<FlatResult> {
    return this._cpObject('cpWriteBgAndTrigger', { trigger_bg_name: backgroundName, reload_wait: reloadWait })
  },

  cpMoveModel(this: ApiService, move: ModelMove = {}): Promise<FlatResult> {
    const known = modelMoveMembers.filter(member => member in move).map(member => [member, move[member]])
    return this._cpObject('cpMoveModel', Object.fromEntries(known))
  },

  cpCoSaveCustom(
    this: ApiService,
    preset: UnknownRecord,
    options: { readonly preserveExisting?: boolean } = {},
  ): Promise<FlatResult> {
    const preserveExisting = options.preserveExisting === true
    return this._cpObject('cpCoSaveCustom', { id: preset?.id || '', preset, preserveExisting })
  },

  cpCoSaveWindow(this: ApiService, preset: UnknownRecord): Promise<FlatResult> {
    return this._cpObject('cpCoSaveWindow', { id: preset?.id || '', preset })
  },

  cpCoTrigger(this: ApiService, presetId: string, reloadIfNeeded = true): Promise<FlatResult> {
    return this._cpObject('cpCoTrigger', { presetId, reloadIfNeeded })
  },
}

type PlainOperations = {
  [Name in PlainOperation]: (...args: Parameters<LauncherBridge[Name]>) => Promise<FlatResult>
}
type ShapedOperations = typeof shapedOperations

declare module './api-service.ts' {
  interface ApiService extends PlainOperations, ShapedOperations {}
}

/** Adds the control panel's operations to the one service that all pages share. */
export function installControlPanelApi(): void {
  for (const name of plainOperations) {
    const operation = function (this: ApiService, ...args: readonly unknown[]) {
      return this._cp(name, args, fallbacks[name])
    }
    Object.assign(ApiService.prototype, { [name]: operation })
  }
  Object.assign(ApiService.prototype, shapedOperations)
}

/** VTube Studio's own files stay out of shared bundles unless the user wants them in. */
function skipsBuiltinAssets(): boolean {
  const stored = cpStateStore.getUi('settings') || cpStateStore.getUi('cp_settings')
  const settings = isRecord(stored) ? stored : {}
  return settings.skipBuiltinAssetsOnExport !== false && settings.skip_builtin_assets_on_export !== false
}

installControlPanelApi()
