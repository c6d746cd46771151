import type { AnyAnswer } from '../../../../shared/results.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import type { Percent, Task } from './progress-box.ts'

/** A model that VTube Studio has loaded, even if the launch failed afterwards. */
export interface LaunchedModel {
  readonly name: string
  readonly image: string
}

/** The part of the models page that launches, resets and repairs use. */
export interface LaunchPage {
  readonly models: readonly ModelCatalogEntry[]
  /** The VTube Studio folder in use. */
  vtsPath: string | null
  /** Opens the progress box. Without a task it shows the running launch. */
  showProgress(text: string, percent: Percent, task?: Task): void
  updateProgress(text: string, percent?: number): void
  hideProgress(): void
  updateVtsPathDisplay(): void
  refreshModels(): Promise<unknown>
  startVfsHealthCheck(driveLetter: string): void
  stopVfsHealthCheck(): void
  /** Call this when VTube Studio has loaded another model. */
  modelSwitched(): void
  /** `launched`: the model that was loaded although the drive has failed. */
  _showVfsFailureDialog(result: AnyAnswer, isGlobal: boolean, launched?: LaunchedModel): Promise<void>
}
