import { modelsEnterControlPanelAfterSuccessfulLaunch } from './after-launch.ts'
import {
  launchEncryptedModel,
  launchEncryptedModelFull,
  launchModelWithRuntimeFallback,
  launchPlainModel,
  modelsLaunchModel,
} from './launch-road.ts'
import {
  modelsFindProjectionFileInUseWarning,
  modelsHandleProjectionFileInUse,
  modelsHandleProjectionFileInUseWarning,
  modelsMaybeHandleDatRepair,
} from './repair.ts'
import { modelsResetAll, modelsResetModelCache, modelsRestorePrevious } from './reset.ts'
import { modelsResultReason } from './result-reason.ts'
import { modelsValidateVtsPathBeforeLaunch } from './vts-folder.ts'

/** What other pages can do with models. Each takes the models page first, where it needs one. */
export const modelsActions = {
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
}

Object.assign(globalThis, { modelsActions })
