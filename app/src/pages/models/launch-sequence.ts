import { delay } from '../../../../shared/async/time-limit.ts'
import { type AnyAnswer, failure, type Result } from '../../../../shared/results.ts'
import { showChoices } from '../../components/choice-dialog.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { isVtsClosed } from '../../services/late-answer.ts'
import { showError, showSuccess, showWarning } from '../../utils/toast.ts'
import { askForPluginApi } from '../../vts-away/plugin-api.ts'
import { askBeforeRestart } from '../control-panel/live/ask-before-restart.ts'
import { storeVtsFolder } from '../settings/windows-startup.ts'
import { modelsEnterControlPanelAfterSuccessfulLaunch } from './after-launch.ts'
import { reportDeletedModel } from './deleted-model.ts'
import { isPermissionRefused, Launch } from './launch.ts'
import {
  afterDirectSwitch,
  type Cause,
  causeOf,
  findModelAgain,
  isNewToVts,
  isOtherNameUseless,
  isWorthAnotherStart,
  modelNameOfProduct,
  namesToTry,
  pageHasEncryptedModels,
  productNameOf,
  type SourceType,
  stopsLaunch,
  wasSkipped,
} from './launch-decisions.ts'
import type { LaunchedModel, LaunchPage } from './launch-page.ts'
import { afterPreparation, afterStart, directly, type SwitchTiming, waitAndLoadModelViaApi } from './model-switch.ts'
import { isVtsDiskAway } from './models-state.ts'
import {
  modelsHandleProjectionFileInUse,
  modelsHandleProjectionFileInUseWarning,
  modelsMaybeHandleDatRepair,
} from './repair.ts'
import { modelsResultReason } from './result-reason.ts'

/** Launches the model of the clicked card, and shows the user whether it succeeded. */
export async function modelsLaunchModel(page: LaunchPage, path: string): Promise<Result | undefined> {
  const clicked = findModelAgain(page.models, path)
  if (!(await modelsValidateVtsPathBeforeLaunch(page))) return
  const entry = findModelAgain(page.models, path, clicked)
  if (!entry) {
    showWarning(i18n.t('models.gone'))
    return
  }
  const launch = entry.source_type === 'plain' ? launchPlainModel : launchEncryptedModel
  return launch(page, productNameOf(entry))
}

/**
 * Checks the VTube Studio folder. If the backend has corrected its path, the models are scanned again. False when the
 * launch can't continue; the user has been told why.
 */
export async function modelsValidateVtsPathBeforeLaunch(page: LaunchPage): Promise<boolean> {
  if (!page.vtsPath) {
    showWarning(i18n.t('models.pleaseSetVts'))
    return false
  }
  const verdict = await apiService.validateAndFixVtsPath(page.vtsPath, features.isGlobal())
  if (!verdict.valid) {
    if (isVtsDiskAway(verdict)) showWarning(i18n.t('vts.diskAway'))
    else if (verdict.error && !verdict.cancelled) showLaunchError(verdict)
    return false
  }
  if (verdict.fixed && verdict.path) {
    page.vtsPath = verdict.path
    void storeVtsFolder(verdict.path)
    page.updateVtsPathDisplay()
    await page.refreshModels()
  }
  return true
}

export function launchPlainModel(page: LaunchPage, name: string): Promise<Result> {
  return launchModelWithRuntimeFallback(page, name, name, 'plain')
}

/**
 * Launches an encrypted model. VTube Studio finds encrypted models only when it starts, so a closed one is started
 * after they are prepared.
 */
export async function launchEncryptedModel(page: LaunchPage, productName: string): Promise<Result> {
  const modelName = modelNameOfProduct(page.models, productName)
  return (await isVtsClosed(page.vtsPath ?? ''))
    ? launchEncryptedModelFull(page, productName, modelName)
    : launchModelWithRuntimeFallback(page, productName, modelName, 'encrypted')
}

/** Switches the model in VTube Studio, and prepares the encrypted models only if needed. */
export async function launchModelWithRuntimeFallback(
  page: LaunchPage,
  productName: string,
  modelName: string,
  sourceType: SourceType,
): Promise<Result> {
  return runLaunch(page, () => {
    const launched = switchDirectly(new Launch(page, { productName, modelName, sourceType }))
    // Started before the progress box is rendered, to save time
    page.showProgress(i18n.t('progress.loadingModel'), 5)
    return launched
  })
}

/** Prepares all encrypted models, starts VTube Studio and switches to the wanted model. */
export async function launchEncryptedModelFull(
  page: LaunchPage,
  productName: string,
  modelName: string,
): Promise<Result> {
  return runLaunch(page, () => {
    const launch = new Launch(page, { productName, modelName, sourceType: 'encrypted' })
    page.showProgress(i18n.t('progress.preparingEncryptedModel'), 0)
    return startThenSwitch(launch)
  })
}

async function runLaunch(page: LaunchPage, sequence: () => Promise<Result>): Promise<Result> {
  if (!(await modelsValidateVtsPathBeforeLaunch(page))) return { success: false }
  try {
    for (;;) {
      const result = await sequence()
      if (!isPermissionRefused(result) || !(await askForRetry())) return result
    }
  } catch (error) {
    console.error('[Models] launch:', error)
    page.hideProgress()
    const result = failure(error)
    showLaunchError(result)
    return result
  }
}

function showLaunchError(result: object): void {
  showError(i18n.t('models.launchError', { reason: modelsResultReason(result) }))
}

/** Asks whether to try again after the user has clicked "Deny" in VTube Studio, perhaps by mistake. */
async function askForRetry(): Promise<boolean> {
  const answer = await showChoices<boolean>(() => ({
    art: 'spot-plug.svg',
    title: i18n.t('vts.refused'),
    paragraphs: [i18n.t('launch.allowNext')],
    choices: [
      { answer: false, text: i18n.t('common.cancel'), look: 'btn-ghost' },
      { answer: true, text: i18n.t('cp.retry'), look: 'btn-primary' },
    ],
  }))
  return answer === true
}

async function switchDirectly(launch: Launch): Promise<Result> {
  const { page, target } = launch
  // A running VTube Studio still lists a deleted model, and would clear the stage for it
  if (target.sourceType === 'plain' && (await reportDeletedModel(launch))) return { success: false }
  const hasEncryptedModels = pageHasEncryptedModels(page)
  // Encrypted models must be ready before VTube Studio starts. Ask about this folder's VTube Studio: another one may
  // run for a second streamer
  const startsVts = await isVtsClosed(launch.start.folder)
  let prepared = startsVts && hasEncryptedModels ? await prepareEncryptedRuntimeIfNeeded(launch, 20) : null
  if (prepared && stopsLaunch(prepared)) return reportRuntimeFailure(launch, prepared, 'models.preparationFailed')

  page.updateProgress(i18n.t('progress.checkingVtsApi'), 10)
  const ready = await launch.start.ensureVtsReady(async () => {
    // Nobody should restart VTube Studio for a model whose file was deleted
    if (await reportDeletedModel(launch)) return 'off'
    page.hideProgress()
    const answer = await askForPluginApi('model')
    if (answer === 'off') return answer
    page.showProgress(i18n.t('progress.checkingVtsApi'), 10)
    // Otherwise VTube Studio would have to restart a second time, to find the encrypted models
    if (answer === 'restart' && hasEncryptedModels) prepared = await prepareEncryptedRuntimeIfNeeded(launch, 20)
    return answer
  })
  if (!ready.success) return launch.fail(ready, showError, 'models.vtsApiNotReady')

  page.updateProgress(i18n.t('progress.switchingModelDirect'), 20)
  const switched = await switchModel(launch, directly)
  // An encrypted model whose file was deleted stays available until VTube Studio closes
  if (!switched.success && (await reportDeletedModel(launch))) return switched
  const { sourceType } = target
  switch (afterDirectSwitch({ switched, sourceType, hasEncryptedModels, isPrepared: prepared?.success === true })) {
    case 'finish':
      return succeed(launch, switched, 'models.launchSwitched')
    case 'prepare the others':
      return prepareOtherModels(launch, switched)
    case 'prepare the model':
      return prepareAndSwitch(launch)
    case 'give up':
      return isNewToVts(switched)
        ? restartForModel(launch, switched)
        : launch.fail(switched, showWarning, 'models.vtsSwitchFailedRetry')
  }
}

/** Prepares the other models after a plain one was loaded. If that fails, the user is told of the success first. */
async function prepareOtherModels(launch: Launch, switched: Result): Promise<Result> {
  const preparation = await prepareEncryptedRuntimeIfNeeded(launch, 70)
  if (!stopsLaunch(preparation)) return succeed(launch, switched, 'models.launchSwitched')
  launch.setLoaded()
  const cause = causeOf(preparation)
  if (cause === 'unknown') return launch.fail(preparation, showWarning, 'models.switchedWithoutOthers')
  if (cause !== 'drive') showSuccess(i18n.t('models.launchSwitched', { model: launch.displayName }))
  await showCause(launch, preparation, cause, launch.launchedModel)
  return preparation
}

async function prepareAndSwitch(launch: Launch): Promise<Result> {
  const { page } = launch
  page.updateProgress(i18n.t('progress.targetNotReadyPreparingRuntime'), 50)
  const preparation = await prepareEncryptedRuntimeIfNeeded(launch, 50)
  if (!preparation.success) return reportRuntimeFailure(launch, preparation, 'models.runtimeStartFailed')
  page.updateProgress(i18n.t('progress.encryptedRuntimeReadySwitching'), 85)
  const loaded = await switchModel(launch, afterPreparation)
  if (loaded.success) return succeed(launch, loaded, 'models.launchStartedAndSwitched')
  if (isNewToVts(loaded)) return restartForModel(launch, loaded)
  return launch.fail(loaded, showError, 'models.runtimeReadySwitchFailed')
}

/** Restarts VTube Studio, after a question, so that it finds a new model. If the user declines, no message follows. */
async function restartForModel(launch: Launch, missing: Result): Promise<Result> {
  const { page, start } = launch
  page.hideProgress()
  if (!(await askBeforeRestart('newModels'))) return missing
  page.showProgress(i18n.t('progress.startingVts'), 50)
  const restarted = await start.restartVts()
  if (!restarted.success) return reportRuntimeFailure(launch, restarted, 'models.launchFailed')
  if (pageHasEncryptedModels(page)) watchDrive(launch, restarted)
  const loaded = await switchAfterStart(launch)
  if (loaded.success) return succeed(launch, loaded, 'models.launchStartedAndSwitched')
  return launch.fail(loaded, showError, 'models.vtsStartedSwitchFailed')
}

async function startThenSwitch(launch: Launch): Promise<Result> {
  if (await reportDeletedModel(launch)) return { success: false }
  const started = await launchAll(launch)
  if (!started.success) return reportRuntimeFailure(launch, started, 'models.launchFailed')
  watchDrive(launch, started)

  let loaded = await switchAfterStart(launch)
  // Preparing again tells why this model was skipped
  if (!loaded.success && wasSkipped(started, launch.page.models, launch.target.productName)) {
    return prepareAndSwitch(launch)
  }
  if (isWorthAnotherStart(loaded)) {
    launch.page.updateProgress(i18n.t('progress.modelNotInVtsRetrying'), 94)
    await apiService.stopModel(launch.start.folder)
    await delay(1500)
    const restarted = await launchAll(launch)
    if (!restarted.success) return reportRuntimeFailure(launch, restarted, 'models.recoveryFailed', ['drive'])
    loaded = await switchAfterStart(launch)
  }
  if (loaded.success) return succeed(launch, loaded, 'models.launchStartedAndSwitched')
  return launch.fail(loaded, showError, 'models.vtsStartedSwitchFailed')
}

async function launchAll(launch: Launch): Promise<AnyAnswer> {
  const result = await launch.start.launchAllModels()
  if (result.success) launch.noteLockedFile(result)
  return result
}

function switchAfterStart(launch: Launch): Promise<Result> {
  launch.page.updateProgress(i18n.t('progress.waitingEncryptedModelSwitch'), 90)
  return switchModel(launch, afterStart)
}

/** Tries the model's names one after the other, and returns the last answer. */
async function switchModel(launch: Launch, wait: SwitchTiming): Promise<Result> {
  let result: Result = { success: false }
  for (const name of namesToTry(launch.target)) {
    result = await waitAndLoadModelViaApi(launch, name, wait)
    if (isOtherNameUseless(result)) break
  }
  return result
}

async function prepareEncryptedRuntimeIfNeeded(launch: Launch, percent: number): Promise<AnyAnswer> {
  const { page, start } = launch
  if (!pageHasEncryptedModels(page)) return { success: true, skipped: true, reason: 'no_encrypted_models' }
  const status = await apiService.encryptedRuntimeStatus(start.folder)
  if (status.success && status.ready) return { success: true, already_prepared: true, status }

  page.updateProgress(i18n.t('progress.preparingEncryptedRuntime'), percent)
  const result = await start.prepareEncryptedRuntime()
  if (result.success) watchDrive(launch, result)
  launch.noteLockedFile(result)
  return result
}

/** Watches the virtual drive. Slow mode has none. */
function watchDrive({ page }: Launch, started: AnyAnswer): void {
  if (!started.slow_mode) page.startVfsHealthCheck(configService.getVirtualDrive())
}

async function succeed(launch: Launch, loaded: Result, text: string): Promise<Result> {
  const { page, displayName: model, target } = launch
  launch.noteLockedFile(loaded)
  launch.setLoaded()
  page.hideProgress()
  showSuccess(i18n.t(text, { model }))
  modelsHandleProjectionFileInUseWarning(page, launch.lockedFileWarning)
  await modelsEnterControlPanelAfterSuccessfulLaunch(model, target.sourceType, launch.isWatched)
  return loaded
}

/**
 * Shows why preparing or starting has failed: with a dialog that helps, or with `text` if the cause is unknown or in
 * `unhelped`.
 */
async function reportRuntimeFailure(
  launch: Launch,
  result: AnyAnswer,
  text: string,
  causesWithoutHelp: readonly Cause[] = [],
): Promise<Result> {
  const cause = causeOf(result)
  if (cause === 'unknown' || causesWithoutHelp.includes(cause)) return launch.fail(result, showError, text)
  await showCause(launch, result, cause)
  return result
}

/** Shows what the user can do about a known cause. Nothing when the user has cancelled. */
async function showCause(
  { page, start }: Launch,
  result: AnyAnswer,
  cause: Exclude<Cause, 'unknown'>,
  launched?: LaunchedModel,
): Promise<void> {
  page.hideProgress()
  if (cause === 'damaged files') await modelsMaybeHandleDatRepair(page, result)
  if (cause === 'locked file') modelsHandleProjectionFileInUse(page, result)
  if (cause === 'drive') await page._showVfsFailureDialog(result, start.isGlobal, launched)
}
