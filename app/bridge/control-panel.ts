import type { UnknownRecord } from '../../shared/records.ts'
import type { Result } from '../../shared/results.ts'
import { oneRecord, positional } from './request.ts'

export type PanelAnswer = Result & UnknownRecord

/** Everything the control panel asks of the running VTube Studio and its files. */
export const controlPanelRequests = {
  cpGetCurrentModel: positional<[], PanelAnswer>(),
  cpGetHotkeys: positional<[], PanelAnswer>(),
  cpTriggerHotkey: positional<[hotkeyId: string], PanelAnswer>(),
  cpUpdateHotkeyTriggers: oneRecord<UnknownRecord, PanelAnswer>(),
  cpUpdateMultipleHotkeyTriggers: oneRecord<UnknownRecord, PanelAnswer>(),
  cpGetExpressionState: positional<[], PanelAnswer>(),
  cpReloadModel: positional<[], PanelAnswer>(),
  cpDeactivateAllExpressions: positional<[], PanelAnswer>(),
  cpClearAllTriggers: positional<[], PanelAnswer>(),
  cpGetAvailableModels: positional<[], PanelAnswer>(),
  cpLoadModel: positional<[modelId: string], PanelAnswer>(),

  cpModelStyleCatalog: positional<[], PanelAnswer>(),
  cpModelStyleSync: oneRecord<UnknownRecord, PanelAnswer>(),
  cpModelStyleLayerSync: oneRecord<UnknownRecord, PanelAnswer>(),
  cpModelStyleStatus: positional<[], PanelAnswer>(),
  cpModelStyleReapply: oneRecord<UnknownRecord, PanelAnswer>(),

  cpImportAssets: oneRecord<UnknownRecord, PanelAnswer>(),
  cpInstallBundleAssets: oneRecord<UnknownRecord, PanelAnswer>(),
  cpPrepareItemScene: oneRecord<UnknownRecord, PanelAnswer>(),
  cpGetItemSceneEditor: oneRecord<UnknownRecord, PanelAnswer>(),
  cpSaveItemSceneEditor: oneRecord<UnknownRecord, PanelAnswer>(),
  cpGenerateVideoHtml: oneRecord<UnknownRecord, PanelAnswer>(),
  cpExportShare: oneRecord<UnknownRecord, PanelAnswer>(),
  cpImportShare: oneRecord<UnknownRecord, PanelAnswer>(),
  cpSelectAudioFile: positional<[], PanelAnswer>(),

  cpGetItems: positional<[includeAvailableFiles?: unknown], PanelAnswer>(true),
  cpLoadItem: positional<[item?: UnknownRecord | string], PanelAnswer>(),
  cpUnloadItem: positional<[instance?: UnknownRecord | string], PanelAnswer>(),
  cpUnloadAllItems: positional<[], PanelAnswer>(),
  cpGetItemAnimFrames: positional<[fileName: string], PanelAnswer>(),
  cpFlipItem: positional<[instanceId: string, flip: unknown], PanelAnswer>(),
  cpUpdateItemState: oneRecord<UnknownRecord, PanelAnswer>(),
  cpMoveItem: oneRecord<UnknownRecord, PanelAnswer>(),
  cpCopyItemAsset: positional<[fileName: string], PanelAnswer>(),
  cpDeleteItemAsset: positional<[fileName: string], PanelAnswer>(),

  cpGetPPState: positional<[], PanelAnswer>(),
  cpActivatePPPreset: positional<[presetName: string, fadeTime?: number], PanelAnswer>(),
  cpDeactivateAllPP: positional<[fadeTime?: number], PanelAnswer>(),
  cpGetPPEffectsDetail: positional<[presetName?: string], PanelAnswer>(''),
  cpUpdatePPValues: positional<
    [valuesJson: string, fadeTime?: number, setOthersDefault?: boolean, usingRestricted?: boolean],
    PanelAnswer
  >(undefined, undefined, undefined, false),
  cpSavePPPreset: positional<[presetName: string], PanelAnswer>(),
  cpDeletePPPreset: positional<[presetName: string], PanelAnswer>(),
  cpCopyPPPreset: positional<[presetName: string, newName: string], PanelAnswer>(),

  cpListBackgrounds: positional<[], PanelAnswer>(),
  cpGetModelConfigReloadStatus: oneRecord<UnknownRecord, PanelAnswer>(),
  cpWriteBgAndTrigger: oneRecord<UnknownRecord, PanelAnswer>(),
  cpSyncModelConfig: oneRecord<UnknownRecord, PanelAnswer>(),
  cpDeleteBackgroundAsset: positional<[backgroundName: string], PanelAnswer>(),
  cpPhysicsWind: oneRecord<UnknownRecord, PanelAnswer>(),
  cpGetModelPosition: positional<[], PanelAnswer>(),
  cpMoveModel: oneRecord<UnknownRecord, PanelAnswer>(),

  cpCoListPresets: positional<[], PanelAnswer>(),
  cpCoSaveCustom: oneRecord<UnknownRecord, PanelAnswer>(),
  cpCoDeleteCustom: positional<[presetId: string], PanelAnswer>(),
  cpCoSaveWindow: oneRecord<UnknownRecord, PanelAnswer>(),
  cpCoDeleteWindow: positional<[presetId: string], PanelAnswer>(),
  cpCoListWindows: positional<[], PanelAnswer>(),
  cpCoListDisplays: positional<[], PanelAnswer>(),
  cpCoNeedsReload: positional<[], PanelAnswer>(),
  cpCoStatus: positional<[], PanelAnswer>(),
  cpCoTrigger: oneRecord<UnknownRecord, PanelAnswer>(),
  cpCoReload: positional<[], PanelAnswer>(),
}
