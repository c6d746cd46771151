import type { Answer, Result } from '../../../../shared/results.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { features } from '../../config/features.ts'
import { pageObjects } from '../../js/page-objects.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { VtsStart } from '../../services/vts-start.ts'
import { type LaunchTarget, modelsLaunchDisplayName, modelsNameMatches } from './launch-decisions.ts'
import type { LaunchedModel, LaunchPage } from './launch-page.ts'
import { modelsFindProjectionFileInUseWarning } from './repair.ts'
import { modelsResultReason } from './result-reason.ts'

/** A running launch: the wanted model and how VTube Studio is started. */
export class Launch {
  readonly page: LaunchPage
  readonly target: LaunchTarget
  /** The wanted model's entry in the list of models. */
  readonly entry: ModelCatalogEntry | undefined
  readonly displayName: string
  readonly start: VtsStart
  /** A result with the warning that another program has a model file open. The launch succeeded all the same. */
  lockedFileWarning: object | undefined
  readonly #startedOn = pageObjects.app.currentPage

  constructor(page: LaunchPage, target: LaunchTarget) {
    this.page = page
    this.target = target
    this.entry = page.models.find(
      entry => entry.source_type === target.sourceType && modelsNameMatches(entry, target.productName),
    )
    this.displayName = modelsLaunchDisplayName(page, target.productName, target.modelName, features.isGlobal())
    this.start = new VtsStart(page.vtsPath ?? '')
  }

  get launchedModel(): LaunchedModel {
    return { name: this.displayName, image: this.entry?.iconBase64 ?? '' }
  }

  /** False once the user has left the page on which the launch began. */
  readonly isWatched = (): boolean => {
    const { app, controlPanelPage } = pageObjects
    return app.currentPage === this.#startedOn && !controlPanelPage.isActive()
  }

  /** Called when VTube Studio has loaded the model. */
  setLoaded(): void {
    configService.addRecentModel(this.displayName)
    this.page.modelSwitched()
  }

  noteLockedFile(result: object): void {
    this.lockedFileWarning = modelsFindProjectionFileInUseWarning(result) ?? this.lockedFileWarning
  }

  /** Ends the launch with a message that names the reason. No message follows when the user has cancelled. */
  fail(result: Answer, show: (message: string) => void, text: string): Answer {
    this.page.hideProgress()
    if (!result.cancelled && !isPermissionRefused(result)) show(i18n.t(text, { reason: modelsResultReason(result) }))
    return result
  }
}

/** True when the user has denied the launcher access in VTube Studio. `runLaunch` then asks whether to try again. */
export function isPermissionRefused({ code }: Result): boolean {
  return code === 'VTS_PERMISSION_REFUSED'
}
