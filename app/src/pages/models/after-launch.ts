import { errorText } from '../../../../shared/results.ts'
import { pageObjects } from '../../js/page-objects.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { isVtsClosed } from '../../services/late-answer.ts'
import { showWarning } from '../../utils/toast.ts'
import { modelStyleRuntime } from '../control-panel/model-styles/style-runtime.ts'

/**
 * What follows once the model stands in VTube Studio. True when the control panel was entered. Nothing comes over what a
 * user does who has left the launch in the background.
 */
export async function modelsEnterControlPanelAfterSuccessfulLaunch(
  modelName = '',
  sourceType = '',
  isWatched = () => true,
): Promise<boolean> {
  await pageObjects.globalModelOnboarding.handleAfterLaunch({ modelName, sourceType, isWatched })
  void restoreSavedStyles()
  if (!configService.shouldAutoEnterControlPanelAfterLaunch()) return false
  // The guide may have stood there for a whole stream, and the panel would start VTube Studio again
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
