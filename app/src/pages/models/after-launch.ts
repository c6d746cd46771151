import { errorText } from '../../../../shared/results.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import { neighbours } from './neighbours.ts'

/** What follows once the model stands in VTube Studio. True when the control panel was entered. */
export async function modelsEnterControlPanelAfterSuccessfulLaunch(modelName = '', sourceType = ''): Promise<boolean> {
  await neighbours.globalModelOnboarding?.handleAfterLaunch({ modelName, sourceType })
  void restoreSavedStyles()
  try {
    if (!configService.shouldAutoEnterControlPanelAfterLaunch()) return false
    return await enterControlPanel()
  } catch (error) {
    showWarning(i18n.t('models.controlPanelOpenFailed', { reason: errorText(error) }))
    return false
  }
}

async function restoreSavedStyles(): Promise<void> {
  try {
    await neighbours.modelStyleRuntime?.syncSaved({ force: true })
  } catch (error) {
    console.warn('[Models] failed to restore saved model appearance:', error)
  }
}

async function enterControlPanel(): Promise<boolean> {
  const { app, controlPanelPage } = neighbours
  if (!controlPanelPage?.enterControlPanel) {
    console.warn('[Models] live preset landing page is not available after launch')
    return false
  }
  // Whoever has gone there during the launch is at work on another tab
  if (controlPanelPage.isActive?.()) return true
  controlPanelPage.currentTab = 'livePresets'
  if (app?.enterControlPanel) await app.enterControlPanel()
  else await controlPanelPage.enterControlPanel()
  return true
}
