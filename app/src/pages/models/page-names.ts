import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { markupOf } from '../../components/markup-of.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { storeVtsFolder } from '../settings/windows-startup.ts'
import { modelsEnterControlPanelAfterSuccessfulLaunch } from './after-launch.ts'
import { bindCardButtons } from './card-buttons.ts'
import type { Entries } from './catalog-cache.ts'
import type { LaunchPage } from './launch-page.ts'
import {
  launchEncryptedModel,
  launchEncryptedModelFull,
  launchModelWithRuntimeFallback,
  launchPlainModel,
  modelsLaunchModel,
  modelsValidateVtsPathBeforeLaunch,
} from './launch-sequence.ts'
import { modelsShowVfsFailureDialog } from './models-failures.ts'
import { modelsShowVfsDriveDropWarning } from './models-health.ts'
import { ModelsPage, modelsPage } from './models-page.ts'
import * as cards from './models-renderers.ts'
import { modelsLoadVtsPath, modelsRefreshModels, modelsSelectVtsDirectory } from './models-state.ts'
import {
  modelsFindProjectionFileInUseWarning,
  modelsHandleProjectionFileInUse,
  modelsHandleProjectionFileInUseWarning,
  modelsMaybeHandleDatRepair,
} from './repair.ts'
import { modelsResetAll, modelsResetModelCache, modelsRestorePrevious } from './reset.ts'
import { modelsResultReason } from './result-reason.ts'
import { modelsPromptV1V2Coexist } from './v1-coexistence.ts'
import { switchToV1 } from './v1-switch.ts'

const showProgress = (page: LaunchPage, text: string, percent: number) => page.showProgress(text, percent)
const hideProgress = (page: LaunchPage) => page.hideProgress()
const asText =
  (card: typeof cards.plainCard) =>
  (entry: ModelCatalogEntry, flags = cards.getModelsFeatureFlags()) =>
    markupOf(card(entry, flags, 'idle'))

/**
 * Publishes the operations on models for other programs, tests and the browser console. Most take the page as their
 * first argument. Inside the launcher, import the functions instead.
 */
Object.assign(globalThis, {
  ModelsPage,
  modelsPage: Object.assign(modelsPage, {
    loadVtsPath: () => modelsLoadVtsPath(modelsPage),
    bindModelListEvents: () => bindCardButtons(modelsPage),
  }),
  modelsActions: {
    modelsMakeProgress: showProgress,
    modelsHideProgress: hideProgress,
    modelsLaunchModel,
    modelsValidateVtsPathBeforeLaunch,
    launchPlainModel,
    launchEncryptedModel,
    launchEncryptedModelFull,
    launchModelWithRuntimeFallback,
    modelsEnterControlPanelAfterSuccessfulLaunch,
    modelsMaybeHandleDatRepair,
    modelsHandleProjectionFileInUse,
    modelsFindProjectionFileInUseWarning,
    modelsHandleProjectionFileInUseWarning,
    modelsResetModelCache,
    modelsResetAll,
    modelsRestorePrevious,
    modelsResultReason,
  },
  modelsFailures: { modelsShowVfsFailureDialog, switchToV1, modelsPromptV1V2Coexist },
  modelsHealth: { modelsShowVfsDriveDropWarning },
  modelsRenderers: {
    getModelsFeatureFlags: cards.getModelsFeatureFlags,
    buildModelCardHtml: asText(cards.modelCard),
    buildCorruptedModelCard: asText(cards.corruptedCard),
    buildPlainModelCard: asText(cards.plainCard),
    buildBasicModelCard: asText(cards.basicCard),
    buildDetailedModelCard: asText(cards.detailedCard),
    renderModelListHtml(models?: Entries | null): { empty: boolean; html: string } {
      const shown = models?.filter(Boolean) ?? []
      return {
        empty: !models?.length,
        html: markupOf(
          cards.modelSections(shown, shown.length, (entry, flags) => cards.modelCard(entry, flags, 'idle')),
        ),
      }
    },
  },
  modelsState: {
    modelsLoadVtsPath,
    modelsSelectVtsDirectory,
    modelsUpdateVtsPathDisplay: (page: LaunchPage) => page.updateVtsPathDisplay(),
    modelsRefreshModels,
  },
  modelsUI: {
    modelsShowProgress: showProgress,
    modelsUpdateProgress: (page: LaunchPage, text: string, percent?: number) => page.updateProgress(text, percent),
    modelsHideProgress: hideProgress,
    modelsBindModelListEvents: bindCardButtons,
  },
  modelsVts: {
    modelsIsGlobalEdition: () => features.isGlobal(),
    modelsValidateAndMaybeFixPath: (folder: string) => apiService.validateAndFixVtsPath(folder, features.isGlobal()),
    modelsDetectVtsPath: () => apiService.detectVts(),
    modelsSelectVtsDir: () => apiService.selectVtsDir(features.isGlobal()),
    modelsSaveVtsPath: (folder: string | null) => void storeVtsFolder(folder ?? ''),
    modelsGetVtsPathLabel: () => i18n.t('models.vtsPath'),
    modelsGetVtsNotSetLabel: () => i18n.t('models.vtsNotSet'),
    modelsGetSelectHintLabel: () => i18n.t('models.selectHint'),
  },
})
