import { errorText } from '../../../../shared/results.ts'
import { pageObjects } from '../../js/page-objects.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { isVtsClosed } from '../../services/late-answer.ts'
import { showWarning } from '../../utils/toast.ts'
import { modelStyleRuntime } from '../control-panel/model-styles/style-runtime.ts'

/**
 * Shows the model's shortcuts and opens the control panel after a launch. Does neither when the user has left the
 * launch in the background. True when the control panel was opened.
 */
export async function modelsEnterControlPanelAfterSuccessfulLaunch(
  modelName = '',
  sourceType = '',
  isWatched = () => true,
): Promise<boolean> {
  await pageObjects.globalModelOnboarding.handleAfterLaunch({ modelName, sourceType, isWatched })
  void restoreSavedStyles()
  const { app } = pageObjects
  // On the settings page a switch has launched the model, and the user may want to change more settings
  if (app.currentPage === 'settings' || !configService.shouldAutoEnterControlPanelAfterLaunch()) return false
  // The shortcut guide may have been open for a whole stream, and the control panel would start VTube Studio again
  if ((await isVtsClosed()) || !isWatched()) return false
  try {
    await enterControlPanel()
    return true
  } catch (error) {
    showWarning(i18n.t('models.controlPanelOpenFailed', { reason: errorText(error) }))
    return false
  }
}

async function restoreSavedStyles(): Promise<void> {
  try {
    await modelStyleRuntime.syncSaved({ force: true })
  } catch (error) {
    console.warn('[Models] failed to restore saved model appearance:', error)
  }
}

async function enterControlPanel(): Promise<void> {
  const { app, controlPanelPage } = pageObjects
  controlPanelPage.currentTab = 'livePresets'
  await app.enterControlPanel()
}
