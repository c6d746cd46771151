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

/** One launch: what is wanted, and how it begins. */
export class Launch {
  readonly page: LaunchPage
  readonly target: LaunchTarget
  readonly displayName: string
  readonly start: VtsStart
  /** A result that tells of a model file held open by another program, which did not stop the launch. */
  heldFile: object | undefined
  readonly #startedOn = pageObjects.app.currentPage

  constructor(page: LaunchPage, target: LaunchTarget) {
    this.page = page
    this.target = target
    this.displayName = modelsLaunchDisplayName(page, target.productName, target.modelName, features.isGlobal())
    this.start = new VtsStart(page.vtsPath ?? '')
  }

  get launchedModel(): LaunchedModel {
    const { productName, sourceType } = this.target
    const isTarget = (entry: ModelCatalogEntry) =>
      entry.source_type === sourceType && modelsNameMatches(entry, productName)
    return { name: this.displayName, picture: this.page.models.find(isTarget)?.iconBase64 ?? '' }
  }

  /** Its user may have left it in the background, and be at work elsewhere. */
  readonly isWatched = (): boolean => {
    const { app, controlPanelPage } = pageObjects
    return app.currentPage === this.#startedOn && !controlPanelPage.isActive()
  }

  /** VTube Studio shows the model. */
  arrive(): void {
    configService.addRecentModel(this.displayName)
    this.page.modelSwitched()
  }

  noticeHeldFile(result: object): void {
    this.heldFile = modelsFindProjectionFileInUseWarning(result) ?? this.heldFile
  }

  /** Ends the launch with a message that names the reason. Nobody has to be told that he has ended it himself. */
  fail(result: Answer, show: (message: string) => void, text: string): Answer {
    this.page.hideProgress()
    if (!result.cancelled && !isPermissionRefused(result)) show(i18n.t(text, { reason: modelsResultReason(result) }))
    return result
  }
}

/** The user has not let the launcher in. He is asked about that, whatever the launch had got to. */
export function isPermissionRefused({ code }: Result): boolean {
  return code === 'VTS_PERMISSION_REFUSED'
}
