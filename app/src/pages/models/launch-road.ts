/*
 * Brings a clicked model onto the stage of VTube Studio, either by switching it in the running
 * program or by starting the program together with the encrypted models. Both ways pass through
 * launchBy, which checks the folder, repeats the attempt after a refused permission and turns a
 * thrown error into a failed Result. One Launch object carries the page, the target and the
 * held-file state through an attempt, while the decision functions pick the next step from the
 * last answer. A Result with success false can still belong to a model that is on stage, namely
 * when only the others could not be prepared.
 */
import { delay } from '../../../../shared/async/time-limit.ts'
import { type AnyAnswer, failure, type Result } from '../../../../shared/results.ts'
import { showChoices } from '../../components/choice-dialog.ts'
import { features } from '../../config/features.ts'
import { apiService } from '../../services/api-service.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { isVtsClosed } from '../../services/late-answer.ts'
import { showError, showSuccess, showWarning } from '../../utils/toast.ts'
import { askBeforeRestart } from '../control-panel/live/ask-before-restart.ts'
import { storeVtsFolder } from '../settings/windows-startup.ts'
import { modelsEnterControlPanelAfterSuccessfulLaunch } from './after-launch.ts'
import { isPermissionRefused, Launch } from './launch.ts'
import {
  afterDirectSwitch,
  type Cause,
  causeOf,
  findAgain,
  isLeftOut,
  isNewToVts,
  isWorthAnotherStart,
  modelNameOfProduct,
  namesToTry,
  needsNoOtherName,
  pageHasEncryptedModels,
  productNameOf,
  type SourceType,
  stopsLaunch,
} from './launch-decisions.ts'
import type { LaunchedModel, LaunchPage } from './launch-page.ts'
import { afterPreparation, afterStart, directly, type Wait, waitAndLoadModelViaApi } from './model-switch.ts'
import {
  modelsHandleProjectionFileInUse,
  modelsHandleProjectionFileInUseWarning,
  modelsMaybeHandleDatRepair,
} from './repair.ts'
import { modelsResultReason } from './result-reason.ts'

/** From a click on a card to the model in VTube Studio. Reports its outcome itself. */
export async function modelsLaunchModel(page: LaunchPage, path: string): Promise<Result | undefined> {
  // The entry is looked up before the folder check because that check may read the models anew. If
  // the folder moves from D to E, the clicked path is gone from page.models, and the earlier entry
  // lets findAgain recognise the model in its new place.
  const clicked = findAgain(page.models, path)
  if (!(await modelsValidateVtsPathBeforeLaunch(page))) return
  const entry = findAgain(page.models, path, clicked)
  if (!entry) {
    showWarning(i18n.t('models.gone'))
    return
  }
  const launch = entry.source_type === 'plain' ? launchPlainModel : launchEncryptedModel
  return launch(page, productNameOf(entry))
}

/** False when the launch cannot go on; the user knows why. A mended folder has its models read anew. */
export async function modelsValidateVtsPathBeforeLaunch(page: LaunchPage): Promise<boolean> {
  if (!page.vtsPath) {
    showWarning(i18n.t('models.pleaseSetVts'))
    return false
  }
  const verdict = await apiService.validateAndFixVtsPath(page.vtsPath, features.isGlobal())
  if (!verdict.valid) {
    // A cancelled check stays silent, and so does a verdict without an error text. The caller
    // learns just that it has to stop.
    if (verdict.error && !verdict.cancelled) showFault(verdict)
    return false
  }
  // The new path must stand in page.vtsPath before refreshModels runs, or the old folder would be
  // read. Storing it is not awaited, so the launch does not depend on that write.
  if (verdict.fixed && verdict.path) {
    page.vtsPath = verdict.path
    void storeVtsFolder(verdict.path)
    page.updateVtsPathDisplay()
    await page.refreshModels()
  }
  return true
}

export function launchPlainModel(page: LaunchPage, name: string): Promise<Result> {
  // A plain model has one name for both roles. namesToTry keeps the pair, so a name that VTube
  // Studio does not list is asked for twice.
  return launchModelWithRuntimeFallback(page, name, name, 'plain')
}

/** VTube Studio takes up encrypted models when it starts, so a closed one is started together with them. */
export async function launchEncryptedModel(page: LaunchPage, productName: string): Promise<Result> {
  const modelName = modelNameOfProduct(page.models, productName)
  return (await isVtsClosed(page.vtsPath ?? ''))
    ? launchEncryptedModelFull(page, productName, modelName)
    : launchModelWithRuntimeFallback(page, productName, modelName, 'encrypted')
}

/** Switches the model in VTube Studio and brings up the runtime of the encrypted models only as far as needed. */
export async function launchModelWithRuntimeFallback(
  page: LaunchPage,
  productName: string,
  modelName: string,
  sourceType: SourceType,
): Promise<Result> {
  return launchBy(page, () => {
    // An async function runs up to its first await at once, so isVtsClosed is asked before the box
    // is drawn. That await also guarantees that the 5 percent come before the 10 percent of the
    // next step. A repeated attempt gets a new Launch and carries nothing over from the refused
    // one.
    const arrival = takeDirectRoad(new Launch(page, { productName, modelName, sourceType }))
    // The first question is on its way while the box is drawn
    page.showProgress(i18n.t('progress.loadingModel'), 5)
    return arrival
  })
}

/** Starts VTube Studio together with all encrypted models, then switches to the wanted one. */
export async function launchEncryptedModelFull(
  page: LaunchPage,
  productName: string,
  modelName: string,
): Promise<Result> {
  return launchBy(page, () => {
    const launch = new Launch(page, { productName, modelName, sourceType: 'encrypted' })
    page.showProgress(i18n.t('progress.preparingEncryptedModel'), 0)
    return takeFullRoad(launch)
  })
}

async function launchBy(page: LaunchPage, road: () => Promise<Result>): Promise<Result> {
  // modelsLaunchModel has checked the folder already, but the launch functions are exported and
  // can be called without it. The folder may also have gone away since, and then the launch ends
  // as a failed Result without going any further.
  if (!(await modelsValidateVtsPathBeforeLaunch(page))) return { success: false }
  try {
    // There is no limit on the attempts: the user ends the loop by declining, and any result other
    // than a refused permission ends it too. The folder is not checked again between attempts.
    for (;;) {
      const result = await road()
      if (!isPermissionRefused(result) || !(await wantsAnotherTry())) return result
    }
  } catch (error) {
    // An exception can leave the progress box open at any step, so it is closed here before the
    // message appears. Callers get a failed Result instead of a rejection.
    console.error('[Models] launch:', error)
    page.hideProgress()
    const result = failure(error)
    showFault(result)
    return result
  }
}

function showFault(result: object): void {
  showError(i18n.t('models.launchError', { reason: modelsResultReason(result) }))
}

/** Who has clicked "Deny" by mistake need not begin anew. */
async function wantsAnotherTry(): Promise<boolean> {
  const answer = await showChoices<boolean>(() => ({
    art: 'spot-plug.svg',
    title: i18n.t('vts.refused'),
    paragraphs: [i18n.t('launch.allowNext')],
    choices: [
      { answer: false, text: i18n.t('common.cancel'), look: 'btn-ghost' },
      { answer: true, text: i18n.t('cp.retry'), look: 'btn-primary' },
    ],
  }))
  // Undefined, as from a dialog that ends without a choice, counts as a No and ends the loop.
  return answer === true
}

async function takeDirectRoad(launch: Launch): Promise<Result> {
  const { page, target } = launch
  const hasEncryptedModels = pageHasEncryptedModels(page)
  // It takes up encrypted models when it starts. Another VTube Studio may run for a second streamer
  const startsVts = await isVtsClosed(launch.start.folder)
  // Null means that no preparation was tried, either because VTube Studio runs or because there is
  // nothing encrypted. A failure that does not stop the launch, such as a cancelled one, leaves
  // isPrepared false below, so a plain model is switched first and the preparation is tried once
  // more afterwards.
  const prepared = startsVts && hasEncryptedModels ? await prepareEncryptedRuntimeIfNeeded(launch, 20) : null
  if (prepared && stopsLaunch(prepared)) return reportRuntimeFailure(launch, prepared, 'models.preparationFailed')

  page.updateProgress(i18n.t('progress.checkingVtsApi'), 10)
  const ready = await launch.start.ensureVtsReady(() => askBeforeRestart('pluginApi'))
  if (!ready.success) return launch.fail(ready, showError, 'models.vtsApiNotReady')

  page.updateProgress(i18n.t('progress.switchingModelDirect'), 20)
  const switched = await switchModel(launch, directly)
  const { sourceType } = target
  // Two examples: a plain model that was switched while unprepared encrypted ones exist leads to
  // 'prepare the others', and a model that is not listed while the runtime is unprepared leads to
  // 'prepare the model'.
  switch (afterDirectSwitch({ switched, sourceType, hasEncryptedModels, isPrepared: prepared?.success === true })) {
    case 'finish':
      return succeed(launch, switched, 'models.launchSwitched')
    case 'prepare the others':
      return prepareTheOthers(launch, switched)
    case 'prepare the model':
      return prepareAndSwitch(launch)
    case 'give up':
      return isNewToVts(switched)
        ? restartForModel(launch, switched)
        : launch.fail(switched, showWarning, 'models.vtsSwitchFailedRetry')
  }
}

/** The model is on stage whatever comes of the others, so a failure is told second. */
async function prepareTheOthers(launch: Launch, switched: Result): Promise<Result> {
  const preparation = await prepareEncryptedRuntimeIfNeeded(launch, 70)
  if (!stopsLaunch(preparation)) return succeed(launch, switched, 'models.launchSwitched')
  // succeed is not reached on this path, so the arrival has to be reported here, ahead of any
  // message about the others.
  launch.arrive()
  const cause = causeOf(preparation)
  if (cause === 'unknown') return launch.fail(preparation, showWarning, 'models.switchedWithoutOthers')
  // The drive dialog receives launchedModel and tells of the success itself; a toast as well would
  // say it twice. The returned Result is the failed preparation, although the model is on stage.
  if (cause !== 'drive') showSuccess(i18n.t('models.launchSwitched', { model: launch.displayName }))
  await explain(launch, preparation, cause, launch.launchedModel)
  return preparation
}

async function prepareAndSwitch(launch: Launch): Promise<Result> {
  const { page } = launch
  page.updateProgress(i18n.t('progress.targetNotReadyPreparingRuntime'), 50)
  const preparation = await prepareEncryptedRuntimeIfNeeded(launch, 50)
  // Unlike before the direct switch, a cancelled preparation ends the launch here, because this
  // model was missed without the runtime.
  if (!preparation.success) return reportRuntimeFailure(launch, preparation, 'models.runtimeStartFailed')
  page.updateProgress(i18n.t('progress.encryptedRuntimeReadySwitching'), 85)
  const loaded = await switchModel(launch, afterPreparation)
  if (loaded.success) return succeed(launch, loaded, 'models.launchStartedAndSwitched')
  if (isNewToVts(loaded)) return restartForModel(launch, loaded)
  return launch.fail(loaded, showError, 'models.runtimeReadySwitchFailed')
}

/** Brings a model that VTube Studio will only find when it starts anew. Nobody has to be told of his own No. */
async function restartForModel(launch: Launch, missing: Result): Promise<Result> {
  const { page, start } = launch
  // The progress box has to make room for the question, and it is opened again once the user
  // agrees. A No returns the earlier answer without a message.
  page.hideProgress()
  if (!(await askBeforeRestart('newModels'))) return missing
  page.showProgress(i18n.t('progress.startingVts'), 50)
  const restarted = await start.restartVts()
  if (!restarted.success) return reportRuntimeFailure(launch, restarted, 'models.launchFailed')
  // A restart with plain models alone brings up no drive, so there is nothing to watch.
  if (pageHasEncryptedModels(page)) watchDrive(launch, restarted)
  const loaded = await switchAfterStart(launch)
  if (loaded.success) return succeed(launch, loaded, 'models.launchStartedAndSwitched')
  return launch.fail(loaded, showError, 'models.vtsStartedSwitchFailed')
}

async function takeFullRoad(launch: Launch): Promise<Result> {
  const started = await launchAll(launch)
  if (!started.success) return reportRuntimeFailure(launch, started, 'models.launchFailed')
  watchDrive(launch, started)

  let loaded = await switchAfterStart(launch)
  // Now that this model was missed, a preparation tells what is wrong with it
  if (!loaded.success && isLeftOut(started, launch.page.models, launch.target.productName)) {
    // Leaving here skips the second start below, which would first stop VTube Studio and take the
    // intact models away with it.
    return prepareAndSwitch(launch)
  }
  // This happens at most once, since the second answer is not tested again. The stop and the pause
  // of 1.5 s come before the new start.
  if (isWorthAnotherStart(loaded)) {
    launch.page.updateProgress(i18n.t('progress.modelNotInVtsRetrying'), 94)
    await apiService.stopModel(launch.start.folder)
    await delay(1500)
    const restarted = await launchAll(launch)
    // With 'drive' listed as unhelped, a drive failure at this second start gives the recovery
    // message instead of the drive dialog.
    if (!restarted.success) return reportRuntimeFailure(launch, restarted, 'models.recoveryFailed', ['drive'])
    loaded = await switchAfterStart(launch)
  }
  if (loaded.success) return succeed(launch, loaded, 'models.launchStartedAndSwitched')
  return launch.fail(loaded, showError, 'models.vtsStartedSwitchFailed')
}

async function launchAll(launch: Launch): Promise<AnyAnswer> {
  const result = await launch.start.launchAllModels()
  if (result.success) launch.noticeHeldFile(result)
  return result
}

function switchAfterStart(launch: Launch): Promise<Result> {
  launch.page.updateProgress(i18n.t('progress.waitingEncryptedModelSwitch'), 90)
  return switchModel(launch, afterStart)
}

/** The last answer counts. */
async function switchModel(launch: Launch, wait: Wait): Promise<Result> {
  // This is returned as it stands if there is no name to try.
  let result: Result = { success: false }
  for (const name of namesToTry(launch.target)) {
    result = await waitAndLoadModelViaApi(launch, name, wait)
    if (needsNoOtherName(result)) break
  }
  return result
}

async function prepareEncryptedRuntimeIfNeeded(launch: Launch, percent: number): Promise<AnyAnswer> {
  const { page, start } = launch
  // Having nothing to prepare counts as success, so callers go on without a special case.
  if (!pageHasEncryptedModels(page)) return { success: true, skipped: true, reason: 'no_encrypted_models' }
  const status = await apiService.encryptedRuntimeStatus(start.folder)
  // A status request that fails is treated like a runtime that is not ready, and the preparation
  // follows. The percent is shown just when there is real work to do.
  if (status.success && status.ready) return { success: true, already_prepared: true, status }

  page.updateProgress(i18n.t('progress.preparingEncryptedRuntime'), percent)
  const result = await start.prepareEncryptedRuntime()
  if (result.success) watchDrive(launch, result)
  launch.noticeHeldFile(result)
  return result
}

/** In slow mode there is no drive. */
function watchDrive({ page }: Launch, started: AnyAnswer): void {
  if (!started.slow_mode) page.startVfsHealthCheck(configService.getVirtualDrive())
}

async function succeed(launch: Launch, loaded: Result, text: string): Promise<Result> {
  const { page, displayName: model, target } = launch
  // The held file is noted before launch.heldFile is read further down, and its warning follows
  // the success message. The control panel comes last, with isWatched handed over uncalled so that
  // it can be asked at the moment of opening.
  launch.noticeHeldFile(loaded)
  launch.arrive()
  page.hideProgress()
  showSuccess(i18n.t(text, { model }))
  modelsHandleProjectionFileInUseWarning(page, launch.heldFile)
  await modelsEnterControlPanelAfterSuccessfulLaunch(model, target.sourceType, launch.isWatched)
  return loaded
}

/** Whoever can help explains the failure; `text` is for all others, and for causes that are `unhelped` here. */
async function reportRuntimeFailure(
  launch: Launch,
  result: AnyAnswer,
  text: string,
  unhelped: readonly Cause[] = [],
): Promise<Result> {
  const cause = causeOf(result)
  if (cause === 'unknown' || unhelped.includes(cause)) return launch.fail(result, showError, text)
  await explain(launch, result, cause)
  return result
}

/** Nobody has to be told of his own No. */
async function explain(
  { page, start }: Launch,
  result: AnyAnswer,
  cause: Exclude<Cause, 'unknown'>,
  launched?: LaunchedModel,
): Promise<void> {
  // The box closes for whatever cause arrives. One that matches none of the three lines below ends
  // with that, without a message.
  page.hideProgress()
  if (cause === 'damaged files') await modelsMaybeHandleDatRepair(page, result)
  if (cause === 'held file') modelsHandleProjectionFileInUse(page, result)
  if (cause === 'drive') await page._showVfsFailureDialog(result, start.isGlobal, launched)
}
