import type { LivePresetSummary } from '../../../bridge/live-presets.ts'
import type { WorkflowScript } from '../control-panel/workflow/workflow-records.ts'

/** The parts of a page that its logic needs. */
export interface PresetsView {
  /** Redraws the filters and cards. */
  render(): void
  /** Shows or hides the status row above the cards. The cards are dimmed unless `nonBlocking` is set. */
  setLoading(show: boolean, message?: string, options?: LoadingOptions): void
  /** Shows a text instead of the cards. */
  showError(message: string): void
  renderStorageInfo(): void
  setSyncAvailable(available: boolean): void
}

export interface PresetsPageView extends PresetsView {
  /** Shows in the status row what is being prepared for a preset. This has priority over `setLoading`. Null ends it. */
  showPreparing(step: PreparingStep | null): void
}

export interface PreparingStep {
  readonly message: string
  /** 0 to 100. */
  readonly progress: number
}

export interface LoadingOptions {
  /** 0 to 100. */
  readonly progress?: number
  readonly nonBlocking?: boolean
}

/** Adjusts presets to the user's own model. */
export interface PresetAdjustment {
  /** Returns true if the user must save the preset's cameras for their model first. */
  needsCameraBinding(preset: LivePresetSummary): boolean
  /** Resolves to true if the user has been through all cameras. */
  openCameraRebind(preset: LivePresetSummary, options: { readonly runAfterBinding: boolean }): Promise<boolean>
  /** Both adjustments return the workflow to play. They get a copy, so the package's workflow stays unchanged. */
  applyItemSceneCalibrations(workflow: WorkflowScript, preset: LivePresetSummary): WorkflowScript
  applyLivePresetModelEffectPreference(workflow: WorkflowScript, preset: LivePresetSummary): WorkflowScript
}

/** Tasks for newly installed presets. */
export interface PresetTasks {
  /** Installs the backgrounds of all presets. */
  installBackgrounds(presets: readonly LivePresetSummary[]): Promise<unknown>
  /** Prepares the backgrounds in VTube Studio, and waits until they are ready. */
  warmUpBackgrounds(): Promise<unknown>
}
