import { errorText } from '../../../../shared/results.ts'
import type { SpaceNeeded, StoragePlace } from '../../../bridge/live-presets.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showSuccess } from '../../utils/toast.ts'
import { confirmStoreChange } from './confirm-store-change.ts'
import { formatBytes } from './download-progress.ts'
import type { PresetsView } from './page-parts.ts'
import type { PresetCatalog } from './preset-catalog.ts'
import { isSpaceLow } from './sync-plan.ts'

/** Shows where packages are stored, and lets the user choose another folder. */
export class StorageChoice {
  readonly #catalog: PresetCatalog
  readonly #view: PresetsView
  #hasAsked = false

  constructor(catalog: PresetCatalog, view: PresetsView) {
    this.#catalog = catalog
    this.#view = view
  }

  /**
   * Returns the text above the cards. It is a warning if the disk is disconnected, or if the folder belongs to a
   * development build, which can be deleted at any time.
   */
  describe(): { readonly text: string; readonly isWarning: boolean } {
    const { storageRoot = '', developmentBuildPath = false, isDisconnected = false } = this.#catalog.storageInfo ?? {}
    const key = isDisconnected
      ? 'livePresets.storageAwayPath'
      : developmentBuildPath
        ? 'livePresets.storageDevelopmentPath'
        : 'livePresets.storageCurrentPath'
    const path = storageRoot.trim() || i18n.t('livePresets.storageUnknown')
    return { text: i18n.t(key, { path }), isWarning: isDisconnected || developmentBuildPath }
  }

  /** Lets the user choose another folder for the packages. Resolves to true if they did. */
  async chooseStorageLocation({ skipExplanation = false } = {}): Promise<boolean> {
    const path = this.#catalog.storageInfo?.storageRoot || i18n.t('livePresets.storageUnknown')
    const isDisconnected = this.#catalog.storageInfo?.isDisconnected
    const explanation = i18n.t(
      isDisconnected ? 'livePresets.storageChooseAway' : 'livePresets.storageChooseExplanation',
      {
        path,
      },
    )
    if (!skipExplanation && !(await confirmStoreChange(explanation, { art: 'spot-drive.svg' }))) return false
    try {
      const result = await apiService.officialStorageChoose({ title: i18n.t('livePresets.storageDialogTitle') })
      if (!result.success) {
        if (!result.cancelled) this.#view.showError(result.error || i18n.t('livePresets.storageChangeFailed'))
        return false
      }
      this.#catalog.storageInfo = result
      this.#view.renderStorageInfo()
      this.#catalog.reloadOtherPages()
      showSuccess(changeText(result))
      await this.#catalog.load({ skipRemoteSync: true })
      return true
    } catch (error) {
      this.#view.showError(errorText(error) || i18n.t('livePresets.storageChangeFailed'))
      return false
    }
  }

  /**
   * Offers to choose another folder if the disk is nearly full. Asks only once. The downloads start whatever the user
   * answers.
   */
  async confirmLowStorageAutoDownload(count: number): Promise<void> {
    const available = this.#catalog.storageInfo?.availableBytes
    if (this.#hasAsked || count === 0 || !isSpaceLow(available)) return
    this.#hasAsked = true
    const text = i18n.t('livePresets.lowStorageAutoDownloadConfirm', { available: formatBytes(available), count })
    if (await confirmStoreChange(text, fullDrive)) await this.chooseStorageLocation({ skipExplanation: true })
  }

  /** Offers to choose another folder after a download that didn't fit on the disk. Resolves to true if the user did. */
  async offerStorageChange({
    requiredBytes,
    availableBytes,
    storageRoot = '',
  }: Partial<SpaceNeeded>): Promise<boolean> {
    const [required, available] = [formatBytes(requiredBytes), formatBytes(availableBytes)]
    const text = i18n.t('livePresets.storageSpaceLow', { required, available, path: storageRoot })
    return (await confirmStoreChange(text, fullDrive)) && this.chooseStorageLocation({ skipExplanation: true })
  }
}

const fullDrive = { art: 'spot-full.svg' }

function changeText({ storageRoot: path, unmoved }: StoragePlace): string {
  return unmoved.length > 0
    ? i18n.t('livePresets.storageChangedWhileAway', { path, earlier: unmoved.join(', ') })
    : i18n.t('livePresets.storageChanged', { path })
}
