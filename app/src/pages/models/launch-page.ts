import type { AnyAnswer } from '../../../../shared/results.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import type { Percent, Task } from './progress-box.ts'

/** A model that VTube Studio has taken, whatever went wrong afterwards. */
export interface LaunchedModel {
  readonly name: string
  readonly picture: string
}

/** What the operations on models need of the page that shows them. */
export interface LaunchPage {
  readonly models: readonly ModelCatalogEntry[]
  /** The VTube Studio folder in use. */
  vtsPath: string | null
  /** Opens the progress box. Without a task it is about the launch that runs. */
  showProgress(text: string, percent: Percent, task?: Task): void
  updateProgress(text: string, percent?: number): void
  hideProgress(): void
  updateVtsPathDisplay(): void
  refreshModels(): Promise<unknown>
  startVfsHealthCheck(driveLetter: string): void
  stopVfsHealthCheck(): void
  /** VTube Studio shows another model now. */
  modelSwitched(): void
  /** `launched`: the model came on stage all the same. */
  _showVfsFailureDialog(result: AnyAnswer, isGlobal: boolean, launched?: LaunchedModel): Promise<void>
}
