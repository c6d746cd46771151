import type { BackgroundList } from '../../../backend/vts/actions/backgrounds.ts'
import type { ModelPosition, MovedModel } from '../../../backend/vts/actions/position.ts'
import type { KeyTriggers } from '../../../backend/vts/hotkey-triggers.ts'
import type { ReloadStatus } from '../../../backend/vts/model-file-status.ts'
import type { SyncedModelFile } from '../../../backend/vts/model-file-sync.ts'
import type { UnknownRecord } from '../../../shared/records.ts'
import type { LiveMove } from './items.ts'
import { given, present } from './payloads.ts'
import { command, commandWith, handledWith, live, liveWith } from './request.ts'

/** Backgrounds, camera and wind, and what waits to be applied to the model's file. */
export const stageRequests = {
  cpListBackgrounds: live<[], BackgroundList>('list_backgrounds', { fallback: { backgrounds: [] } }),
  cpDeleteBackgroundAsset: command<[backgroundName: string]>('cp-delete-bg-asset', name => ({ bg_name: given(name) })),
  cpWriteBgAndTrigger: commandWith<BackgroundWish>(
    'cp-write-bg-and-trigger',
    ({ trigger_bg_name, reload_wait }) => ({
      trigger_bg_name: given(trigger_bg_name),
      reload_wait: reload_wait ?? 4.0,
    }),
    'alone',
  ),

  cpGetModelConfigReloadStatus: handledWith<ModelFileWishes, ReloadStatus>(),
  cpSyncModelConfig: commandWith<ModelFileSync, SyncedModelFile>('cp-sync-model-config', wishes => wishes, 'alone'),

  cpGetModelPosition: live<[], ModelPosition>('get_model_position'),
  cpMoveModel: handledWith<ModelMove, LiveMove<MovedModel>>(),
  cpPhysicsWind: liveWith<PhysicsWindPayload>('physics_wind', opts => ({ opts })),
}

interface BackgroundWish {
  readonly trigger_bg_name: string
  /** In seconds. */
  readonly reload_wait?: number
}

/** What the panel wants in the model's file, beside the hotkeys of backgrounds and overlay presets. */
export interface ModelFileWishes {
  /** By the id of the hotkey. */
  readonly expression_updates?: Readonly<Record<string, KeyTriggers>>
  /** True: the hotkey that shows the launcher's item scene must be there. */
  readonly ensure_item_scene_runtime?: boolean
  readonly item_scene_config?: object
  /** Backgrounds that VTube Studio does not find although they have their hotkeys. */
  readonly force_background_restart_ids?: readonly string[]
}

interface ModelFileSync extends ModelFileWishes {
  /** In seconds. */
  readonly reload_wait?: number
  readonly use_steam?: boolean
}

/** What is left out stays as it is. */
export interface ModelMove {
  readonly positionX?: number
  readonly positionY?: number
  /** In degrees. */
  readonly rotation?: number
  readonly size?: number
  /** The values are changes of those that the model has. */
  readonly relative?: boolean
  /** In seconds. */
  readonly time?: number
  /** While the user drags: only the newest position is sent, and the answer lies in `data`. */
  readonly live?: boolean
  readonly fast?: boolean
  readonly minIntervalSeconds?: number
}

/** VTube Studio holds it for `overrideSeconds`, so callers send it again before. */
export interface PhysicsWindPayload {
  readonly enabled?: boolean
  /** -100 to 100. */
  readonly baseWind?: number
  readonly strength?: number
  /** 0 to 2. */
  readonly windMultiplier?: number
  readonly overrideSeconds?: number
  /** How many groups of the model's physics it may move. */
  readonly maxGroups?: number
}

export function modelMove(change: ModelMove): object {
  const move: UnknownRecord = { ...change }
  return present({
    positionX: move.positionX ?? move.camera_pos_x,
    positionY: move.positionY ?? move.camera_pos_y,
    rotation: move.rotation ?? move.camera_rotation,
    size: move.size ?? move.camera_size,
    relative: move.relative ?? move.camera_relative,
    time: move.time ?? move.camera_time,
    minIntervalSeconds: move.minIntervalSeconds ?? move.min_interval_seconds,
  })
}
