import type { BackgroundList } from '../../../backend/vts/actions/backgrounds.ts'
import type { ModelPosition, MovedModel } from '../../../backend/vts/actions/position.ts'
import type { KeyTriggers } from '../../../backend/vts/hotkey-triggers.ts'
import type { ReloadStatus } from '../../../backend/vts/model-file-status.ts'
import type { SyncedModelFile } from '../../../backend/vts/model-file-sync.ts'
import type { UnknownRecord } from '../../../shared/records.ts'
import type { Answer } from '../../../shared/results.ts'
import { command, commandWith } from '../command-request.ts'
import type { LiveMove } from './items.ts'
import { valueOrEmpty, withoutMissing } from './payloads.ts'
import { handledWith, live, liveWith } from './request.ts'

/** Requests for backgrounds, the model's position, wind, and changes of the model's config file. */
export const stageRequests = {
  cpListBackgrounds: live<[], BackgroundList>('list_backgrounds', { fallback: { backgrounds: [] } }),
  cpDeleteBackgroundAsset: command<[backgroundName: string], Answer>('cp-delete-bg-asset', name => ({
    bg_name: valueOrEmpty(name),
  })),
  cpWriteBgAndTrigger: commandWith<BackgroundRequest, Answer>(
    'cp-write-bg-and-trigger',
    ({ trigger_bg_name, reload_wait }) => ({
      trigger_bg_name: valueOrEmpty(trigger_bg_name),
      reload_wait: reload_wait ?? 4.0,
    }),
    { isExclusive: true },
  ),

  cpGetModelConfigReloadStatus: handledWith<ModelFileChanges, ReloadStatus>(),
  cpSyncModelConfig: commandWith<ModelFileSync, Answer<SyncedModelFile>>('cp-sync-model-config', undefined, {
    isExclusive: true,
  }),

  cpGetModelPosition: live<[], ModelPosition>('get_model_position'),
  cpMoveModel: handledWith<ModelMove, LiveMove<MovedModel>>(),
  cpPhysicsWind: liveWith<PhysicsWindPayload>('physics_wind', opts => ({ opts })),
}

interface BackgroundRequest {
  readonly trigger_bg_name: string
  /** Seconds. */
  readonly reload_wait?: number
}

/** Changes that the panel wants in the model's config file, beside the hotkeys of backgrounds and overlay presets. */
export interface ModelFileChanges {
  /** The keys are hotkey ids. */
  readonly expression_updates?: Readonly<Record<string, KeyTriggers>>
  /** True if the file needs the hotkey that shows the launcher's item scene. */
  readonly ensure_item_scene_runtime?: boolean
  readonly item_scene_config?: object
  /** Backgrounds that VTube Studio doesn't find although they have their hotkeys. */
  readonly force_background_restart_ids?: readonly string[]
}

interface ModelFileSync extends ModelFileChanges {
  /** Seconds. */
  readonly reload_wait?: number
  readonly use_steam?: boolean
}

/** Missing members stay unchanged. */
export interface ModelMove {
  readonly positionX?: number
  readonly positionY?: number
  /** Degrees. */
  readonly rotation?: number
  readonly size?: number
  /** The values are added to the current ones. */
  readonly relative?: boolean
  /** Seconds. */
  readonly time?: number
  /** Set while the user drags. Only the newest position is sent then, and the answer is in `data`. */
  readonly live?: boolean
  readonly fast?: boolean
  readonly minIntervalSeconds?: number
}

/** VTube Studio applies these values for `overrideSeconds`. Callers repeat the request before that time is over. */
export interface PhysicsWindPayload {
  readonly enabled?: boolean
  /** -100 to 100. */
  readonly baseWind?: number
  readonly strength?: number
  /** 0 to 2. */
  readonly windMultiplier?: number
  readonly overrideSeconds?: number
  /** Number of physics groups of the model that the wind may move. */
  readonly maxGroups?: number
}

export function modelMove(change: ModelMove): object {
  const move: UnknownRecord = { ...change }
  return withoutMissing({
    positionX: move.positionX ?? move.camera_pos_x,
    positionY: move.positionY ?? move.camera_pos_y,
    rotation: move.rotation ?? move.camera_rotation,
    size: move.size ?? move.camera_size,
    relative: move.relative ?? move.camera_relative,
    time: move.time ?? move.camera_time,
    minIntervalSeconds: move.minIntervalSeconds ?? move.min_interval_seconds,
  })
}
