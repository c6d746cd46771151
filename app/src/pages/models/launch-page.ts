import type { BackendResult, ModelCatalogEntry } from '../../../bridge/models.ts'

/** What the operations on models need of the page that shows them. */
export interface LaunchPage {
  readonly models: readonly ModelCatalogEntry[]
  /** The VTube Studio folder in use. */
  vtsPath: string | null
  /** Opens the progress box. */
  showProgress(text: string, percent: number, titleKey?: string): void
  updateProgress(text: string, percent?: number): void
  hideProgress(): void
  updateVtsPathDisplay(): void
  refreshModels(): Promise<unknown>
  startVfsHealthCheck(driveLetter: string): void
  stopVfsHealthCheck(): void
  /** VTube Studio shows another model now. */
  modelSwitched(): void
  _showVfsFailureDialog(result: BackendResult, isGlobal: boolean): Promise<void>
}
