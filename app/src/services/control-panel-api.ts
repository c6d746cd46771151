/*
 * Builds the payloads of control panel requests from the arguments that pages pass, and hands them
 * to `_requestOrFailure` of the service. The methods are in a plain object and reach the service
 * through `this`, so they work only after `installControlPanelApi` has copied them there. Their
 * types are taken from the same object and merged into ApiService. The export also reads the
 * stored settings, for a choice that the caller has left open.
 */
import { isRecord } from '../../../shared/records.ts'
import type {
  BundleExportRequest,
  BundleImportRequest,
  BundleInstallation,
  ColorOverlayPreset,
  KeyTriggers,
  ModelMove,
  StyleLayer,
} from '../../bridge/control-panel.ts'
import type { ApiService } from './api-service.ts'
import { cpStateStore } from './cp-state-store.ts'

/** Operations whose arguments differ from those of their requests. */
const operations = {
  cpUpdateHotkeyTriggers(this: ApiService, hotkeyId: string, triggers: KeyTriggers) {
    return this._requestOrFailure('cpUpdateHotkeyTriggers', {
      hotkey_id: hotkeyId,
      triggers_json: JSON.stringify(triggers),
    })
  },

  // Without updates the text is `{}`, so the request still gets valid JSON.
  cpUpdateMultipleHotkeyTriggers(this: ApiService, updates: Readonly<Record<string, KeyTriggers>> = {}) {
    return this._requestOrFailure('cpUpdateMultipleHotkeyTriggers', { updates_json: JSON.stringify(updates) })
  },

  cpModelStyleLayerSync(
    this: ApiService,
    layer: StyleLayer['layer'] = 'preset',
    snapshot: StyleLayer['snapshot'] = {},
  ) {
    return this._requestOrFailure('cpModelStyleLayerSync', { layer, snapshot })
  },

  /** Leaves out files that come with VTube Studio, unless the user or the caller wants them in the bundle. */
  cpExportShare(this: ApiService, share: BundleExportRequest = {}) {
    // `??` keeps a false from the caller. With `||`, the stored setting would override it.
    const skipped = share.skip_builtin_assets ?? skipsBuiltinAssets()
    return this._requestOrFailure('cpExportShare', { ...share, skip_builtin_assets: skipped })
  },

  cpImportShare(this: ApiService, share: BundleImportRequest = {}) {
    return this._requestOrFailure('cpImportShare', this._withRuntimeWatchdogContext(share))
  },

  cpInstallBundleAssets(this: ApiService, bundle: BundleInstallation) {
    return this._requestOrFailure('cpInstallBundleAssets', this._withRuntimeWatchdogContext(bundle))
  },

  cpWriteBgAndTrigger(this: ApiService, backgroundName = '', reloadWait = 4) {
    return this._requestOrFailure('cpWriteBgAndTrigger', { trigger_bg_name: backgroundName, reload_wait: reloadWait })
  },

  cpMoveModel(this: ApiService, move: ModelMove = {}) {
    // Picks by presence, not by value, so `relative: false` or `time: 0` is sent. Members outside
    // the list are dropped: `{ size: 3, order: 2 }` becomes `{ size: 3 }`.
    const known = modelMoveMembers.filter(member => member in move).map(member => [member, move[member]])
    return this._requestOrFailure('cpMoveModel', Object.fromEntries(known))
  },

  cpCoSaveCustom(
    this: ApiService,
    preset: Partial<ColorOverlayPreset>,
    options: { readonly preserveExisting?: boolean } = {},
  ) {
    // Only a real true counts, so the request gets a boolean even when the option is missing.
    const preserveExisting = options.preserveExisting === true
    return this._requestOrFailure('cpCoSaveCustom', { id: preset?.id || '', preset, preserveExisting })
  },

  cpCoSaveWindow(this: ApiService, preset: Partial<ColorOverlayPreset>) {
    return this._requestOrFailure('cpCoSaveWindow', { id: preset?.id || '', preset })
  },

  cpCoTrigger(this: ApiService, presetId: string, reloadIfNeeded = true) {
    return this._requestOrFailure('cpCoTrigger', { presetId, reloadIfNeeded })
  },
}

/**
 * `satisfies` rejects names that ModelMove doesn't have, but doesn't notice a missing one: a new
 * member of ModelMove is sent only once it is listed here.
 */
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

/**
 * Changes types only. A call compiles even if `installControlPanelApi` hasn't run.
 */
declare module './api-service.ts' {
  interface ApiService extends ControlPanelOperations {}
}

/** Adds the control panel's operations to the service that all pages share. */
export function installControlPanelApi(service: ApiService): void {
  // Copies references to the functions, so `this` is whatever object a method is called on. A
  // member of the same name on `service` is replaced.
  Object.assign(service, operations)
}

/**
 * True unless a stored false says otherwise, so a new user's bundles leave these files out.
 * `cp_settings` is read only when `settings` has no truthy value, and both spellings of the member
 * are accepted in either.
 */
function skipsBuiltinAssets(): boolean {
  const stored = cpStateStore.getUi('settings') || cpStateStore.getUi('cp_settings')
  const settings = isRecord(stored) ? stored : {}
  return settings.skipBuiltinAssetsOnExport !== false && settings.skip_builtin_assets_on_export !== false
}
