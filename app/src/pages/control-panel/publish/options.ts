import type { AssetPublishRule } from './assets/protection.ts'

/** The creator's choices in the publish dialog. */
export interface LivePresetPublishOptions extends PresetTexts {
  readonly title: string
  /** The id as typed. Can be empty. */
  readonly packageId: string
  /** Used only if a single workflow is published. */
  readonly livePresetId: string
  /** Id of the workflow for which the dialog was opened. */
  readonly primaryScriptId: string
  readonly scriptIds: readonly string[]
  readonly authorName: string
  readonly version: string
  readonly folderName: string
  /** Options by workflow id. Empty members take the package's value. */
  readonly presetOptions: Readonly<Record<string, PresetOptions>>
  readonly requiresCameraBinding: boolean
  readonly requiresVtsRestartForNewBackground: boolean
  /** Rules by asset id. */
  readonly assetRules: Readonly<Record<string, AssetPublishRule>>
  /** Asset ids of the encrypted models whose files go into the package. */
  readonly modelIds: readonly string[]
}

/** Texts and media that streamers see for a preset. Paths are on this computer. */
export interface PresetTexts {
  readonly coverPath: string
  readonly previewPath: string
  readonly noteImagePath: string
  readonly authorNote: string
}

export interface PresetOptions extends PresetTexts {
  readonly livePresetId: string
  /** Identifies the preset in messages after its workflow was deleted. */
  readonly title: string
  readonly folderName: string
  /** Starts at 1. 0 if the preset is in no folder. */
  readonly folderOrder: number
  readonly displayOrder: number
  /** True if the creator has typed `displayOrder`. Otherwise it is the place in the publish dialog. */
  readonly hasOwnOrder: boolean
}
