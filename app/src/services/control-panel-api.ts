import { isRecord } from '../../../shared/records.ts'
import {
  type BundleInstallation,
  type ColorOverlayPreset,
  type ControlPanelRequests,
  controlPanelRequests,
  type KeyTriggers,
  type ModelMove,
  type ShareExport,
  type ShareImport,
  type StyleLayer,
} from '../../bridge/control-panel.ts'
import type { ArgumentsOf, MembersOf } from '../../bridge/panel/request.ts'
import type { ApiService, FlatAnswer } from './api-service.ts'
import { cpStateStore } from './cp-state-store.ts'
import { inUserLanguage } from './user-language.ts'

type Name = keyof ControlPanelRequests
type AnswerTo<Asked extends Name> = Promise<FlatAnswer<MembersOf<ControlPanelRequests[Asked]>>>

/** The operations whose arguments differ from those of the request. All others are made from the table. */
const shapedOperations = {
  _cp<Asked extends Name>(this: ApiService, name: Asked, args: readonly unknown[] = []): AnswerTo<Asked> {
    const { fallback } = controlPanelRequests[name]
    return this._invokeData(name, args, fallback) as AnswerTo<Asked>
  },

  _cpObject<Asked extends Name>(this: ApiService, name: Asked, payload: object = {}): AnswerTo<Asked> {
    return this._cp(name, [payload])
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

  /** VTube Studio's own files stay out of shared bundles unless the user or the caller wants them in. */
  cpExportShare(this: ApiService, share: ShareExport = {}) {
    const skipped = share.skip_builtin_assets ?? skipsBuiltinAssets()
    return this._cpObject('cpExportShare', { ...withReadableTitle(share), skip_builtin_assets: skipped })
  },

  cpImportShare(this: ApiService, share: ShareImport = {}) {
    return this._cpObject('cpImportShare', this._withRuntimeWatchdogContext(withReadableTitle(share)))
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

type ShapedOperations = typeof shapedOperations
type PlainOperations = {
  [Asked in Exclude<Name, keyof ShapedOperations>]: (
    ...args: ArgumentsOf<ControlPanelRequests[Asked]>
  ) => AnswerTo<Asked>
}

declare module './api-service.ts' {
  interface ApiService extends PlainOperations, ShapedOperations {}
}

/** The control panel's part of the one service that all pages share. */
export function installControlPanelApi(service: ApiService): void {
  for (const name of Object.keys(controlPanelRequests) as Name[]) {
    const operation = function (this: ApiService, ...args: readonly unknown[]) {
      return this._cp(name, args)
    }
    Object.assign(service, { [name]: operation })
  }
  Object.assign(service, shapedOperations)
}

/** The system's own file dialog shows the title as it comes. */
function withReadableTitle<Asked extends { readonly title?: string }>(asked: Asked): Asked {
  return asked.title ? { ...asked, title: inUserLanguage(asked.title) } : asked
}

function skipsBuiltinAssets(): boolean {
  const stored = cpStateStore.getUi('settings') || cpStateStore.getUi('cp_settings')
  const settings = isRecord(stored) ? stored : {}
  return settings.skipBuiltinAssetsOnExport !== false && settings.skip_builtin_assets_on_export !== false
}
