import type { AssetPublishRule } from './assets/protection.ts'

/** What a creator has decided about a package. */
export interface LivePresetPublishOptions extends PresetTexts {
  readonly title: string
  /** As typed, perhaps empty. */
  readonly packageId: string
  /** Counts where one workflow is published alone. */
  readonly livePresetId: string
  /** The workflow on which the dialog was opened. */
  readonly primaryScriptId: string
  readonly scriptIds: readonly string[]
  readonly authorName: string
  readonly version: string
  readonly folderName: string
  /** By workflow. What is empty there follows the values of the package. */
  readonly presetOptions: Readonly<Record<string, PresetOptions>>
  readonly requiresCameraBinding: boolean
  readonly requiresVtsRestartForNewBackground: boolean
  /** By asset. */
  readonly assetRules: Readonly<Record<string, AssetPublishRule>>
}

/** What streamers see of a preset. The files are paths on this computer. */
export interface PresetTexts {
  readonly coverPath: string
  readonly previewPath: string
  readonly noteImagePath: string
  readonly authorNote: string
}

export interface PresetOptions extends PresetTexts {
  readonly livePresetId: string
  /** Names it once its workflow is gone. */
  readonly title: string
  readonly folderName: string
  /** From 1 on; 0 without a folder. */
  readonly folderOrder: number
  readonly displayOrder: number
}
