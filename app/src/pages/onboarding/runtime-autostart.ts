import { isRecord } from '../../../../shared/records.ts'
import type { Result } from '../../../../shared/results.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import type { RuntimeAutostartAnswer } from '../../../bridge/system.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { reasonOf } from '../../services/user-language.ts'
import { showSuccess } from '../../utils/toast.ts'
import { askBeforeRestart } from '../control-panel/live/ask-before-restart.ts'
import { modelsPage } from '../models/models-page.ts'
import { getModelDisplayName, getModelsFeatureFlags } from '../models/models-renderers.ts'
import { launchTask } from '../models/progress-box.ts'
import { pickLightModeLaunchModel } from './launcher-models.ts'

/** Has Windows prepare the encrypted models when its user signs in, or no longer. Throws what the user is to read. */
export async function setRuntimeAutostart(enabled: boolean): Promise<RuntimeAutostartAnswer> {
  const vtsPath = configService.getVtsPath() ?? ''
  if (enabled && !vtsPath) throw new Error(i18n.t('globalOnboarding.vtsPathRequired'))
  const edition = features.getEdition()
  const updateApiUrl = features.getConfig('updateApiUrl')
  const answer = await apiService.setRuntimeAutostart({
    enabled,
    edition,
    vtsPath,
    global_edition: features.isGlobal(),
    plainTextureFiles: configService.shouldUsePlainTextureFiles(),
    updateApiUrl,
    updateToken: '',
  })
  if (!answer.success) throw new Error(reasonOf(answer) || i18n.t('globalOnboarding.autostartFailed'))
  configService.setRuntimeAutostartEnabled(enabled, { edition, updateApiUrl })
  return answer
}

export interface LightMode {
  readonly success: true
  /** The model is on stage; Windows shows it from now on. */
  readonly launched: boolean
  readonly model?: ModelCatalogEntry
}

/**
 * Turns the start with Windows on, and launches one model: the runtime has to have shown it once. Null when the user
 * keeps what is on stage.
 */
export async function enableRuntimeAndLaunchModel(): Promise<LightMode | null> {
  if (modelsPage.isBusy) {
    await enableLightMode()
    return { success: true, launched: false }
  }
  const model = pickLightModeLaunchModel()
  if (model && !(await askBeforeRestart('windowsStartup'))) return null
  const name = model && getModelDisplayName(model, getModelsFeatureFlags())
  const task = { ...launchTask, name, picture: model?.iconBase64 }
  modelsPage.showProgress(i18n.t('globalOnboarding.enablingRuntime'), 5, task)
  try {
    await enableLightMode()
    if (model) return { success: true, launched: hasSucceeded(await modelsPage.launchModel(model.path)), model }
  } finally {
    modelsPage.hideProgress()
  }
  showSuccess(i18n.t('globalOnboarding.runtimeEnabledHint'))
  return { success: true, launched: false }
}

async function enableLightMode(): Promise<void> {
  await setRuntimeAutostart(true)
  configService.setRuntimeAutostartReminderDismissed(true)
}

/** A launch that ended before it began has no result. */
function hasSucceeded(result: unknown): boolean {
  return isRecord(result) && (result as Partial<Result>).success === true
}
