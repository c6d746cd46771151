import { isRecord } from '../../../shared/records.ts'
import {
  type BundleExportRequest,
  type BundleImportRequest,
  type BundleInstallation,
  type ColorOverlayPreset,
  type ControlPanelRequests,
  controlPanelRequests,
  type KeyTriggers,
  type ModelMove,
  type StyleLayer,
} from '../../bridge/control-panel.ts'
import type { ArgumentsFor } from '../../bridge/table.ts'
import type { ApiService } from './api-service.ts'
import { cpStateStore } from './cp-state-store.ts'

/** Operations whose arguments differ from those of their requests. */
const operations = {
  /** Sends a request of the control panel. Without `args`, it is sent without arguments. */
  _cp<Asked extends keyof ControlPanelRequests>(this: ApiService, name: Asked, args?: ArgumentsFor<Asked>) {
    return this._invokeData(
      name,
      args ?? ([] as readonly never[] as ArgumentsFor<Asked>),
      controlPanelRequests[name].fallback,
    )
  },

  _cpObject<Asked extends keyof ControlPanelRequests>(this: ApiService, name: Asked, given: ArgumentsFor<Asked>[0]) {
    return this._invokeData(name, given, controlPanelRequests[name].fallback)
  },

  cpUpdateHotkeyTriggers(this: ApiService, hotkeyId: string, triggers: KeyTriggers) {
    return this._cpObject('cpUpdateHotkeyTriggers', { hotkey_id: hotkeyId, triggers_json: JSON.stringify(triggers) })
  },

  cpUpdateMultipleHotkeyTriggers(this: ApiService, updates: Readonly<Record<string, KeyTriggers>> = {}) {
    return this._cpObject('cpUpdateMultipleHotkeyTriggers', { updates_json: JSON.stringify(updates) })
  },

  cpModelStyleLayerSync(
    this: ApiService,
    layer: StyleLayer['layer'] = 'preset',
    snapshot: StyleLayer['snapshot'] = {},
  ) {
    return this._cpObject('cpModelStyleLayerSync', { layer, snapshot })
  },

  /** Leaves out files that come with VTube Studio, unless the user or the caller wants them in the bundle. */
  cpExportShare(this: ApiService, share: BundleExportRequest = {}) {
    const skipped = share.skip_builtin_assets ?? skipsBuiltinAssets()
    return this._cpObject('cpExportShare', { ...share, skip_builtin_assets: skipped })
  },

  cpImportShare(this: ApiService, share: BundleImportRequest = {}) {
    return this._cpObject('cpImportShare', this._withRuntimeWatchdogContext(share))
  },

  cpInstallBundleAssets(this: ApiService, bundle: BundleInstallation) {
    return this._cpObject('cpInstallBundleAssets', this._withRuntimeWatchdogContext(bundle))
  },

  cpWriteBgAndTrigger(this: ApiService, backgroundName = '', reloadWait = 4) {
    return this._cpObject('cpWriteBgAndTrigger', { trigger_bg_name: backgroundName, reload_wait: reloadWait })
  },

  cpMoveModel(this: ApiService, move: ModelMove = {}) {
    const known = modelMoveMembers.filter(member => member in move).map(member => [member, move[member]])
    return this._cpObject('cpMoveModel', Object.fromEntries(known))
  },

  cpCoSaveCustom(
    this: ApiService,
    preset: Partial<ColorOverlayPreset>,
    options: { readonly preserveExisting?: boolean } = {},
  ) {
    const preserveExisting = options.preserveExisting === true
    return this._cpObject('cpCoSaveCustom', { id: preset?.id || '', preset, preserveExisting })
  },

  cpCoSaveWindow(this: ApiService, preset: Partial<ColorOverlayPreset>) {
    return this._cpObject('cpCoSaveWindow', { id: preset?.id || '', preset })
  },

  cpCoTrigger(this: ApiService, presetId: string, reloadIfNeeded = true) {
    return this._cpObject('cpCoTrigger', { presetId, reloadIfNeeded })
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
] as const satisfies readonly (keyof ModelMove)[]

export type ControlPanelOperations = typeof operations

declare module './api-service.ts' {
  interface ApiService extends ControlPanelOperations {}
}

/** Adds the control panel's operations to the service that all pages share. */
export function installControlPanelApi(service: ApiService): void {
  Object.assign(service, operations)
}

function skipsBuiltinAssets(): boolean {
  const stored = cpStateStore.getUi('settings') || cpStateStore.getUi('cp_settings')
  const settings = isRecord(stored) ? stored : {}
  return settings.skipBuiltinAssetsOnExport !== false && settings.skip_builtin_assets_on_export !== false
}
