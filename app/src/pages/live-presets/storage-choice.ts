import { errorText } from '../../../../shared/results.ts'
import type { SpaceNeeded } from '../../../bridge/live-presets.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showSuccess } from '../../utils/toast.ts'
import type { PresetCatalogue } from './catalogue.ts'
import { formatBytes } from './download-progress.ts'
import type { PresetsView } from './page-parts.ts'
import { agreesAboutStore } from './store-question.ts'
import { isSpaceLow } from './sync-plan.ts'

/** Where the packages lie, as the user sees and changes it. */
export class StorageChoice {
  readonly #catalogue: PresetCatalogue
  readonly #view: PresetsView
  #hasAsked = false

  constructor(catalogue: PresetCatalogue, view: PresetsView) {
    this.#catalogue = catalogue
    this.#view = view
  }

  /** The line above the cards; a warning when the place may vanish with a test build. */
  describe(): { readonly text: string; readonly isWarning: boolean } {
    const { storageRoot = '', developmentBuildPath = false } = this.#catalogue.storageInfo ?? {}
    const key = developmentBuildPath ? 'livePresets.storageDevelopmentPath' : 'livePresets.storageCurrentPath'
    const path = storageRoot.trim() || i18n.t('livePresets.storageUnknown')
    return { text: i18n.t(key, { path }), isWarning: developmentBuildPath }
  }

  /** True when the packages have moved. */
  async chooseStorageLocation({ skipExplanation = false } = {}): Promise<boolean> {
    const path = this.#catalogue.storageInfo?.storageRoot || i18n.t('livePresets.storageUnknown')
    const explanation = i18n.t('livePresets.storageChooseExplanation', { path })
    if (!skipExplanation && !(await agreesAboutStore(explanation, { art: 'spot-drive.svg' }))) return false
    try {
      const result = await apiService.officialStorageChoose({ title: i18n.t('livePresets.storageDialogTitle') })
      if (!result.success) {
        if (!result.cancelled) this.#view.showError(result.error || i18n.t('livePresets.storageChangeFailed'))
        return false
      }
      this.#catalogue.storageInfo = result
      this.#view.renderStorageInfo()
      this.#catalogue.tellOthers()
      showSuccess(i18n.t('livePresets.storageChanged', { path: result.storageRoot }))
      await this.#catalogue.load({ skipRemoteSync: true })
      return true
    } catch (error) {
      this.#view.showError(errorText(error) || i18n.t('livePresets.storageChangeFailed'))
      return false
    }
  }

  /** Asked once, before downloads to a disk that is nearly full. They follow whatever the answer. */
  async confirmLowStorageAutoDownload(count: number): Promise<void> {
    const available = this.#catalogue.storageInfo?.availableBytes
    if (this.#hasAsked || count === 0 || !isSpaceLow(available)) return
    this.#hasAsked = true
    const text = i18n.t('livePresets.lowStorageAutoDownloadConfirm', { available: formatBytes(available), count })
    if (await agreesAboutStore(text, fullDrive)) await this.chooseStorageLocation({ skipExplanation: true })
  }

  /** After a download that did not fit. */
  async offerStorageChange({
    requiredBytes,
    availableBytes,
    storageRoot = '',
  }: Partial<SpaceNeeded>): Promise<boolean> {
    const [required, available] = [formatBytes(requiredBytes), formatBytes(availableBytes)]
    const text = i18n.t('livePresets.storageSpaceLow', { required, available, path: storageRoot })
    return (await agreesAboutStore(text, fullDrive)) && this.chooseStorageLocation({ skipExplanation: true })
  }
}

const fullDrive = { art: 'spot-full.svg' }
