/*
 * Gathers functions from several modules into one object and puts it on the global object. It adds
 * no logic of its own, apart from two small wrappers around methods of the page.
 */
import { modelsEnterControlPanelAfterSuccessfulLaunch } from './after-launch.ts'
import type { LaunchPage } from './launch-page.ts'
import {
  launchEncryptedModel,
  launchEncryptedModelFull,
  launchModelWithRuntimeFallback,
  launchPlainModel,
  modelsLaunchModel,
  modelsValidateVtsPathBeforeLaunch,
} from './launch-road.ts'
import {
  modelsFindProjectionFileInUseWarning,
  modelsHandleProjectionFileInUse,
  modelsHandleProjectionFileInUseWarning,
  modelsMaybeHandleDatRepair,
} from './repair.ts'
import { modelsResetAll, modelsResetModelCache, modelsRestorePrevious } from './reset.ts'
import { modelsResultReason } from './result-reason.ts'

/** What other pages can do with models. Each takes the models page first, where it needs one. */
export const modelsActions = {
  // The wrappers turn a method of the page into a function that takes the page first, like the
  // others that need one.
  modelsMakeProgress: (page: LaunchPage, text: string, percent: number) => page.showProgress(text, percent),
  modelsHideProgress: (page: LaunchPage) => page.hideProgress(),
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

// Runs on import, so the global exists once this module has been loaded. Whoever uses it that way
// depends on the member names, and a renamed import would change a key here.
Object.assign(globalThis, { modelsActions })
