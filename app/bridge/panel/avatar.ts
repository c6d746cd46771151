import type {
  ClearedTriggers,
  DeactivatedExpressions,
  ExpressionStates,
  HotkeyList,
} from '../../../backend/vts/actions/hotkeys.ts'
import type { ModelList, ModelOnStage } from '../../../backend/vts/actions/models.ts'
import type { AppliedStyles, ArtMeshGroupCatalog, StyleStatus } from '../../../backend/vts/actions/styles.ts'
import { valueOrEmpty } from './payloads.ts'
import { handled, handledWith, live, liveWith } from './request.ts'

/** Requests for the loaded model: its hotkeys, expressions and colours. */
export const avatarRequests = {
  cpGetCurrentModel: live<[], ModelOnStage>('get_current_model', { isShared: true }),
  cpGetHotkeys: live<[], HotkeyList>('get_hotkeys', { isShared: true }),
  cpTriggerHotkey: live<[hotkeyId: string]>('trigger_hotkey', { payload: id => ({ hotkey_id: valueOrEmpty(id) }) }),
  cpUpdateHotkeyTriggers: liveWith<HotkeyTriggers>('update_hotkey_triggers', update => ({
    hotkey_id: valueOrEmpty(update.hotkey_id, update.hotkeyId),
    triggers_json: valueOrEmpty(update.triggers_json, update.triggersJson),
  })),
  cpUpdateMultipleHotkeyTriggers: liveWith<ManyTriggers>('update_multiple_hotkey_triggers', update => ({
    updates_json: valueOrEmpty(update.updates_json, update.updatesJson),
  })),
  cpGetExpressionState: live<[], ExpressionStates>('expression_state'),
  cpReloadModel: live<[]>('reload_model'),
  cpDeactivateAllExpressions: live<[], DeactivatedExpressions>('deactivate_all_expressions'),
  cpClearAllTriggers: live<[], ClearedTriggers>('clear_all_triggers'),
  cpGetAvailableModels: live<[], ModelList>('available_models', {
    isShared: true,
    attempts: 2,
    fallback: { models: [] },
  }),
  cpLoadModel: handled<[modelId: string], LoadedModel>(),

  cpModelStyleCatalog: handled<[], ArtMeshGroupCatalog>({ groups: [] }),
  cpModelStyleStatus: handled<[], StyleStatus>(),
  cpModelStyleSync: handledWith<StyleSnapshot, SyncedStyles>(),
  cpModelStyleLayerSync: handledWith<StyleLayer, SyncedStyles>(),
  cpModelStyleReapply: handledWith<StyleReapplication, SyncedStyles>(),
}

/** `triggers_json` is a `KeyTriggers` record as JSON text. */
interface HotkeyTriggers {
  readonly hotkey_id?: string
  readonly hotkeyId?: string
  readonly triggers_json?: string
  readonly triggersJson?: string
}

/** `updates_json` is a record from hotkey ids to `KeyTriggers`, as JSON text. */
interface ManyTriggers {
  readonly updates_json?: string
  readonly updatesJson?: string
}

export interface LoadedModel extends ModelOnStage {
  /** True when the answer was lost, but VTube Studio shows the model. */
  readonly recovered?: true
  readonly modelID?: string
  readonly previousError?: string
}

/** Members are missing if nothing had to be sent. */
export interface SyncedStyles extends Partial<AppliedStyles> {
  /** False, together with `stale`, when the sent revision is older than `desiredRevision`. */
  readonly accepted?: false
  readonly stale?: true
  readonly desiredRevision?: number
  readonly skipped?: true
  readonly superseded?: true
  readonly reason?: string
}

/** The user's own colours, as opposed to those of workflows and live presets. */
export interface StyleSnapshot {
  readonly revision?: number
  readonly groups?: readonly ModelStyleGroupEntry[]
  readonly forceApply?: boolean
  /** Also removes the colours of workflows and live presets. */
  readonly clearPresetLayer?: boolean
  /** `stateKey` of the groups that the user has just coloured. Their colours cover those of workflows. */
  readonly personalOverrideStateKeys?: readonly string[]
}

export interface StyleLayer {
  readonly layer?: 'personal' | 'preset'
  readonly snapshot?: StyleSnapshot & { readonly mode?: StyleLayerMode }
}

export type StyleLayerMode = 'replace_preset_layer' | 'merge_preset_layer'

/** The colour of one group of art meshes. */
export interface ModelStyleGroupEntry {
  readonly stateKey: string
  readonly selector: StyleSelector
  readonly priority: number
  /** Missing with the policy `inherit`, which shows the colour of the layer below. */
  readonly color?: StyleColor
  readonly colorPolicy: 'override' | 'inherit'
  /** 1: the colour is shown unchanged. 0: only the scene's lighting is shown. */
  readonly sceneLightingMix: number
  /** Milliseconds since 1970. */
  readonly updatedAt: number
  readonly layer: 'personal'
}

export type StyleSelector = { readonly groupName: string; readonly modelID: string; readonly modelName?: string } & (
  | { readonly kind: 'standard'; readonly standardKey: string }
  | { readonly kind: 'custom'; readonly groupID: string }
)

/** Each value is between 0 and 255. */
export interface StyleColor {
  readonly r: number
  readonly g: number
  readonly b: number
  readonly a: number
}

interface StyleReapplication {
  readonly reason?: string
  readonly modelID?: string
  /** Whether VTube Studio's colour overlay lights the scene now. */
  readonly sceneLightingActive?: boolean
  readonly force?: boolean
}
