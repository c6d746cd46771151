import { avatarRequests } from './panel/avatar.ts'
import { effectRequests } from './panel/effects.ts'
import { fileRequests } from './panel/files.ts'
import { itemRequests } from './panel/items.ts'
import { stageRequests } from './panel/stage.ts'

/** All requests with which the control panel drives VTube Studio and changes its files. */
export const controlPanelRequests = {
  ...avatarRequests,
  ...itemRequests,
  ...effectRequests,
  ...stageRequests,
  ...fileRequests,
}

export type ControlPanelRequests = typeof controlPanelRequests

export type { ImportedAssets, ImportOutcome } from '../../backend/commands/control-panel-import.ts'
export type { SceneLayer, SceneLayers } from '../../backend/commands/item-scene-editor.ts'
export type {
  ExportedBundle,
  ImportedBundle,
  InstalledAsset,
  InstalledAssets,
  SharedAsset,
} from '../../backend/commands/share.ts'
export type { BackgroundEntry, BackgroundList } from '../../backend/vts/actions/backgrounds.ts'
export type {
  EffectList,
  PostProcessingConfigEntry,
  PostProcessingEffect,
} from '../../backend/vts/actions/effect-details.ts'
export type { ActiveEffects, PostProcessingState } from '../../backend/vts/actions/effects.ts'
export type { DeactivatedExpressions, Hotkey, HotkeyList } from '../../backend/vts/actions/hotkeys.ts'
export type { ItemSceneRecord, PreparedItemScene } from '../../backend/vts/actions/item-scenes.ts'
export type {
  ItemInstance,
  ItemListResult,
  ItemRecord,
  LoadedItem,
  SceneOnStage,
  UnloadedItems,
} from '../../backend/vts/actions/items.ts'
export type { ModelList, ModelOnStage, VtsModelEntry } from '../../backend/vts/actions/models.ts'
export type { OverlayStatus } from '../../backend/vts/actions/overlay.ts'
export type { ModelPosition } from '../../backend/vts/actions/position.ts'
export type { ArtMeshGroupCatalog, StyleCatalogGroup, StyleStatus } from '../../backend/vts/actions/styles.ts'
export type { StageModel } from '../../backend/vts/current-model.ts'
export type { KeyTriggers } from '../../backend/vts/hotkey-triggers.ts'
export type { ReloadStatus } from '../../backend/vts/model-file-status.ts'
export type { SyncedModelFile } from '../../backend/vts/model-file-sync.ts'
export type { ColorOverlayPreset } from '../../backend/vts/overlay-presets.ts'
export type * from './panel/avatar.ts'
export type * from './panel/files.ts'
export type * from './panel/items.ts'
export type * from './panel/stage.ts'
