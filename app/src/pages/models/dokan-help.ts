import { textOf } from '../../../../shared/records.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showError, showSuccess, showWarning } from '../../utils/toast.ts'
import type { DokanText } from './dokan-texts.ts'
import type { LaunchPage } from './launch-page.ts'

/** Installs Dokan, the driver of the virtual drive. `setup` is the path of the installer, shown if that fails. */
export async function repairDokan(page: LaunchPage, text: DokanText, setup: string): Promise<void> {
  page.showProgress(i18n.t('progress.preparing'), 'waiting', {
    title: () => text.install,
    name: 'Dokan 2.3.1',
    image: 'assets/spot-plug.svg',
  })
  const result = await apiService.repairMissingDokan()
  page.hideProgress()
  switch (result.status) {
    case 'reboot_required':
      return showWarning(text.reboot)
    case 'completed':
    case 'runtime_changed_retry':
      return showSuccess(text.installed)
    case 'visible_installer_opened':
      return showWarning(text.installerOpened)
    default:
      showError(`${text.repairFailed}\n${setup || textOf(result.setupPath)}`.trim())
  }
}

/**
 * Opens the list of installed apps in Windows, where the user removes an old driver. The launcher never removes it,
 * since other programs may use it.
 */
export async function showInstalledApps(text: DokanText): Promise<void> {
  const result = await apiService.openDokanAppsSettings()
  if (result.success) showWarning(text.appsOpened)
  else showError(text.appsFailed)
}
