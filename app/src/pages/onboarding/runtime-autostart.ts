import { isRecord } from '../../../../shared/records.ts'
import type { Result } from '../../../../shared/results.ts'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import type { RuntimeAutostartAnswer, RuntimeAutostartRequest } from '../../../bridge/system.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { reasonOf } from '../../services/user-language.ts'
import { showSuccess } from '../../utils/toast.ts'
import { askBeforeRestart } from '../control-panel/live/ask-before-restart.ts'
import { findModelOnStage } from '../models/live-model.ts'
import { modelsPage } from '../models/models-page.ts'
import { getModelDisplayName, getModelsFeatureFlags } from '../models/models-renderers.ts'
import { launchTask } from '../models/progress-box.ts'
import { pickLightModeLaunchModel } from './launcher-models.ts'

/**
 * Makes Windows prepare the encrypted models when the user signs in, or stops that. A renewal leaves it off if the user
 * has switched it off in Windows. Throws an error whose message is for the user.
 */
export async function setRuntimeAutostart(
  enabled: boolean,
  { isRenewal }: Pick<RuntimeAutostartRequest, 'isRenewal'> = {},
): Promise<RuntimeAutostartAnswer> {
  const vtsPath = configService.getVtsPath() ?? ''
  if (enabled && !vtsPath) throw new Error(i18n.t('globalOnboarding.vtsPathRequired'))
  const edition = features.getEdition()
  const updateApiUrl = features.getConfig('updateApiUrl')
  const answer = await apiService.setRuntimeAutostart({
    enabled,
    isRenewal,
    edition,
    vtsPath,
    global_edition: features.isGlobal(),
    plainTextureFiles: configService.shouldUsePlainTextureFiles(),
    updateApiUrl,
    updateToken: '',
  })
  if (!answer.success) throw new Error(reasonOf(answer) || i18n.t('globalOnboarding.autostartFailed'))
  configService.setRuntimeAutostartEnabled(answer.enabled ?? enabled, { edition, updateApiUrl })
  return answer
}

export interface LightMode {
  readonly success: true
  /** True when a model was launched for it. */
  readonly launched: boolean
  readonly model?: ModelCatalogEntry
}

/**
 * Turns on Light Mode. It needs an encrypted model that was shown once, so this launches one unless VTube Studio shows
 * one already. Null when the user declines the restart of VTube Studio.
 */
export async function enableRuntimeAndLaunchModel(): Promise<LightMode | null> {
  if (modelsPage.isBusy) {
    await enableLightMode()
    return { success: true, launched: false }
  }
  const shownModel = await findModelOnStage(modelsPage.models)
  const model = shownModel?.source_type === 'encrypted' ? undefined : pickLightModeLaunchModel()
  if (model && !(await askBeforeRestart('windowsStartup'))) return null
  const task = model
    ? { ...launchTask, name: getModelDisplayName(model, getModelsFeatureFlags()), image: model.iconBase64 }
    : { title: () => i18n.t('settings.lightMode') }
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

/** A launch that was refused before it began returns undefined. */
function hasSucceeded(result: unknown): boolean {
  return isRecord(result) && (result as Partial<Result>).success === true
}
