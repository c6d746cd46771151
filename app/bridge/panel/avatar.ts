import type {
  ClearedTriggers,
  DeactivatedExpressions,
  ExpressionStates,
  HotkeyList,
} from '../../../backend/vts/actions/hotkeys.ts'
import type { ModelList, ModelOnStage } from '../../../backend/vts/actions/models.ts'
import type { AppliedStyles, ArtMeshGroupCatalog, StyleStatus } from '../../../backend/vts/actions/styles.ts'
import { given } from './payloads.ts'
import { handled, handledWith, live, liveWith } from './request.ts'

/** The model on stage: its hotkeys, expressions and colours. */
export const avatarRequests = {
  cpGetCurrentModel: live<[], ModelOnStage>('get_current_model', { isShared: true }),
  cpGetHotkeys: live<[], HotkeyList>('get_hotkeys', { isShared: true }),
  cpTriggerHotkey: live<[hotkeyId: string]>('trigger_hotkey', { payload: id => ({ hotkey_id: given(id) }) }),
  cpUpdateHotkeyTriggers: liveWith<HotkeyTriggers>('update_hotkey_triggers', update => ({
    hotkey_id: given(update.hotkey_id, update.hotkeyId),
    triggers_json: given(update.triggers_json, update.triggersJson),
  })),
  cpUpdateMultipleHotkeyTriggers: liveWith<ManyTriggers>('update_multiple_hotkey_triggers', update => ({
    updates_json: given(update.updates_json, update.updatesJson),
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

/** `triggers_json`: the text of a `KeyTriggers` record. */
interface HotkeyTriggers {
  readonly hotkey_id?: string
  readonly hotkeyId?: string
  readonly triggers_json?: string
  readonly triggersJson?: string
}

/** `updates_json`: the text of a record from hotkey ids to `KeyTriggers`. */
interface ManyTriggers {
  readonly updates_json?: string
  readonly updatesJson?: string
}

export interface LoadedModel extends ModelOnStage {
  /** The answer got lost, but VTube Studio shows the model. */
  readonly recovered?: true
  readonly modelID?: string
  readonly previousError?: string
}

/** Absent members tell that nothing had to be sent. */
export interface SyncedStyles extends Partial<AppliedStyles> {
  /** False, with `stale`, for a revision older than `desiredRevision`. */
  readonly accepted?: false
  readonly stale?: true
  readonly desiredRevision?: number
  readonly skipped?: true
  readonly superseded?: true
  readonly reason?: string
}

/** The user's own colours. */
export interface StyleSnapshot {
  readonly revision?: number
  readonly groups?: readonly ModelStyleGroupEntry[]
  readonly forceApply?: boolean
  /** Also takes back the colours of workflows and live presets. */
  readonly clearPresetLayer?: boolean
  /** Groups whose colour the user has just changed: it comes to lie on top. */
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
  /** Absent with the policy `inherit`: the layer below shows. */
  readonly color?: StyleColor
  readonly colorPolicy: 'override' | 'inherit'
  /** 1: the colour wins over the scene's lighting; 0: the lighting wins. */
  readonly sceneLightingMix: number
  /** In milliseconds since 1970. */
  readonly updatedAt: number
  readonly layer: 'personal'
}

export type StyleSelector = { readonly groupName: string; readonly modelID: string; readonly modelName?: string } & (
  | { readonly kind: 'standard'; readonly standardKey: string }
  | { readonly kind: 'custom'; readonly groupID: string }
)

/** 0 to 255 each. */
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
