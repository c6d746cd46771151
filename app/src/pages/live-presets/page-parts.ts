import type { LivePresetSummary } from '../../../bridge/live-presets.ts'
import type { WorkflowScript } from '../control-panel/workflow/workflow-records.ts'

/** What the logic of the live presets asks of the page that shows them. */
export interface PresetsView {
  /** Draws filters and cards anew. */
  render(): void
  /** The status row above the cards. They are dimmed meanwhile, unless it says otherwise. */
  setLoading(show: boolean, message?: string, options?: LoadingOptions): void
  /** A text in place of the cards. */
  showError(message: string): void
  renderStorageInfo(): void
  setSyncAvailable(available: boolean): void
}

export interface PresetsPageView extends PresetsView {
  /** What is done for a preset on its way to the stage. The status row tells of it before all else; null ends that. */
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

/** Fits presets to the user's own model. */
export interface PresetFitting {
  /** Its cameras must be saved for this model before it can run. */
  needsCameraBinding(preset: LivePresetSummary): boolean
  /** True once the user has been through all cameras. */
  openCameraRebind(preset: LivePresetSummary, options: { readonly runAfterBinding: boolean }): Promise<boolean>
  /** Both get the copy that is about to play, and give the one that plays. */
  applyItemSceneCalibrations(workflow: WorkflowScript, preset: LivePresetSummary): WorkflowScript
  applyLivePresetModelEffectPreference(workflow: WorkflowScript, preset: LivePresetSummary): WorkflowScript
}

/** What other parts of the page do with presets that have just arrived. */
export interface PresetsWork {
  /** Installs the backgrounds of all presets, and gives how many things are new in the control panel. */
  installBackgrounds(presets: readonly LivePresetSummary[]): Promise<{ readonly total: number }>
  /** Makes the backgrounds ready in VTube Studio, and waits until they are. */
  warmUpBackgrounds(): Promise<unknown>
}
